import { expect, test } from 'vitest'
import { queuedRequestPreview, restoreTaskQueueRequest, takeTaskQueueRequest } from './queue-rules.ts'

const queue = ['a', 'b', 'c'].map((id) => ({ id }))
const ids = (requests: readonly { id: string }[]) => requests.map(({ id }) => id).join('')

test.each([
  ['next', 'a', 'bc', ''],
  ['latest', 'c', '', 'ab'],
  [{ requestId: 'b' }, 'b', 'ac', ''],
] as const)('%o takes %s', (selection, selected, remaining, discarded) => {
  const taken = takeTaskQueueRequest(queue, selection)!
  expect([taken.selected.id, ids(taken.remaining), ids(taken.discarded)]).toEqual([
    selected,
    remaining,
    discarded,
  ])
  expect(restoreTaskQueueRequest([...taken.remaining, { id: 'new' }], taken)).toContain(taken.selected)
})

test('a request that comes back stands where it stood', () => {
  const taken = takeTaskQueueRequest(queue, { requestId: 'b' })!
  expect(ids(restoreTaskQueueRequest([...taken.remaining, { id: 'd' }], taken))).toBe('abcd')
  expect(ids(restoreTaskQueueRequest([], taken))).toBe('b')
  expect(takeTaskQueueRequest(queue, { requestId: 'gone' })).toBeUndefined()
  expect(takeTaskQueueRequest([], 'latest')).toBeUndefined()
})

test.each([
  ['one\n\ttwo  three ', 'one two three'],
  ['x'.repeat(120), 'x'.repeat(120)],
  [`${'x'.repeat(115)}  yyyyyy`, `${'x'.repeat(115)} y...`],
  [' ', 'Attached image(s).'],
])('the summary of %j is one short line', (visibleBody, summary) => {
  expect(queuedRequestPreview({ id: 'a', visibleBody, attachments: [] }).summary).toBe(summary)
})
