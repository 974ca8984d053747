import { expect, test } from 'vitest'
import { countVisibleFlaggedTasksByScope, noticeChange } from './attention.ts'

const task = (id: string, ownerUserId = 'ada', projectId = 'p') => ({ id, ownerUserId, projectId })
const check = {
  previous: ['a', 'b', 'theirs', 'elsewhere'],
  current: ['b'],
  notices: [] as string[],
  visibleTasks: [task('a'), task('b'), task('c'), task('theirs', 'bob')],
  userId: 'ada',
  selectedTaskId: '',
}

test.each([
  ['the end of an own, listed turn raises one', {}, { raised: ['a'], cleared: [] }],
  ['not on the task that is looked at', { selectedTaskId: 'a' }, { raised: [], cleared: [] }],
  [
    'selecting a task and losing it to somebody else clear them; leaving the list does not',
    { previous: [], notices: ['c', 'theirs', 'elsewhere'], selectedTaskId: 'c' },
    { raised: [], cleared: ['c', 'theirs'] },
  ],
])('notices: %s', (_, change, expected) => {
  expect(noticeChange({ ...check, ...change })).toEqual(expected)
})

test('flags count where their task is listed and has a place', () => {
  const listed = [task('a'), task('b'), task('c', 'ada', 'q'), task('d', 'ada', ' ')]
  const flagged = { a: true, b: true, c: true, d: true, gone: true } as const
  const counts = countVisibleFlaggedTasksByScope(flagged, listed as never, ({ projectId }) => projectId)
  expect(counts).toEqual({ p: 2, q: 1 })
})
