import type { TaskOperation } from '@quillmere/domain/task-operation'
import { expect, test } from 'vitest'
import {
  isVisiblePersistedMessage,
  mergeAgentAttachments,
  mergeTaskMessage,
  mergeTaskMessageList,
} from './merge.ts'
import type { TaskTimelineItem } from './timeline.ts'

const at = (second: number) => `2027-01-01T10:00:0${second}.000Z`
const chat = (id: string, more: object = {}): TaskTimelineItem => ({
  id,
  role: 'assistant',
  author: 'Quillmere Agent',
  body: `Text of ${id}`,
  createdAt: '10:00',
  createdAtIso: at(1),
  ...more,
})
const operation = (status: TaskOperation['status'], steps = 0) =>
  chat('x', { kind: 'operation', role: 'system', payload: { status, steps: Array(steps).fill({}) } })
const notice = chat('x', { kind: 'notice', role: 'system', payload: { tone: 'info' } })
const ids = (items: readonly TaskTimelineItem[]) => items.map(({ id }) => id).join('')

test.each<[string, TaskTimelineItem, TaskTimelineItem, object]>([
  [
    'a finished operation stays',
    operation('success'),
    operation('running'),
    { payload: { status: 'success' } },
  ],
  ['an operation ends', operation('running'), operation('failed'), { payload: { status: 'failed' } }],
  [
    'it takes more steps',
    operation('running'),
    operation('running', 2),
    { payload: { steps: { length: 2 } } },
  ],
  ['a notice stays one', notice, chat('x', { createdAtIso: at(5) }), { kind: 'notice', createdAtIso: at(5) }],
  [
    'an answer is not cut',
    chat('x', { body: 'Long text' }),
    chat('x', { body: 'Lon' }),
    { body: 'Long text' },
  ],
  ['it may grow', chat('x', { body: 'Lon' }), chat('x', { body: 'Long text' }), { body: 'Long text' }],
  [
    'a user may shorten',
    chat('x', { role: 'user', body: 'Long text' }),
    chat('x', { role: 'user', body: 'Lon' }),
    { body: 'Lon' },
  ],
  [
    'what was known stays known',
    chat('x', { durationMs: 5, changeSummary: { totalFiles: 1 }, attachments: [{ id: 'a' }] }),
    chat('x', { author: 'Agent', attachments: [] }),
    { author: 'Agent', durationMs: 5, changeSummary: { totalFiles: 1 }, attachments: [{ id: 'a' }] },
  ],
])('%s', (_name, existing, incoming, expected) => {
  expect(mergeTaskMessage(existing, incoming)).toMatchObject(expected)
})

test('a merged list has every item once, in the order of time', () => {
  const current = [chat('b'), chat('a'), chat('e', { createdAtIso: at(5) })]
  const incoming = [chat('d', { createdAtIso: at(4) }), chat('a'), chat('z', { createdAtIso: undefined })]
  const merged = mergeTaskMessageList(current, incoming)
  expect(ids(merged)).toBe('zbade')
  expect(mergeTaskMessageList(merged, [...incoming, chat('b', { kind: 'chat', attachments: [] })])).toBe(
    merged,
  )

  // An item without a time keeps its position in the list, which can contradict the time of the new item.
  const contradicting = [chat('a', { createdAtIso: at(5) }), chat('b', { createdAtIso: undefined })]
  expect(ids(mergeTaskMessageList(contradicting, [chat('c')])).length).toBe(3)
})

test('attachments are replaced in their place', () => {
  const [a, b, newB, c] = [{ id: 'a' }, { id: 'b' }, { id: 'b', name: 'new' }, { id: 'c' }] as never[]
  expect(mergeAgentAttachments([a!, b!], [newB!, c!])).toEqual([a, newB, c])
  expect([mergeAgentAttachments([a!], []), mergeAgentAttachments(undefined, [])]).toEqual([[a], undefined])
})

test.each([
  ['Codex: thread/started', false],
  [' Codex: Started a command', false],
  ['Codex is ready', true],
  ['Workspace ready. /home/me/.quillmere/repo.git/worktrees/one', false],
  ['Workspace ready. /home/me/app/.worktrees/one, in /home/me/app/worktrees/tsk_1', true],
])('%j is shown: %s', (body, shown) => {
  expect(isVisiblePersistedMessage(chat('x', { role: 'system', author: 'Quillmere', body }))).toBe(shown)
  expect(isVisiblePersistedMessage(chat('x', { body }))).toBe(true)
})
