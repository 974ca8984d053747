import type { AuthSession, TaskMessage } from '@quillmere/domain/cloud-records'
import type { TaskOperation } from '@quillmere/domain/task-operation'
import { createRoot } from 'solid-js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { takeFromCloud, withoutLocalMetadata } from './local-metadata.ts'
import { mapMessage } from './message-api.ts'
import { createTaskAgentController, mergeCloudItems } from './task-agent.ts'
import { bindingOf } from './testing/binding.ts'
import type { TaskTimelineItem } from './timeline.ts'

let { bridge, files } = installMemoryBridge()
beforeEach(() => {
  ;({ bridge, files } = installMemoryBridge())
})
const pages: (() => void)[] = []
afterEach(async () => {
  vi.useRealTimers()
  for (const dispose of pages.splice(0)) dispose()
  // A closed page still saves its state. Wait until that is done, so that it does not write into the files of the next
  // test.
  await new Promise((done) => setTimeout(done))
})

const sessionOf = (id: string): AuthSession => ({
  session: { token: `token-${id}`, expiresAt: '2030-01-01T00:00:00.000Z' },
  user: { id, email: `${id}@example.com`, displayName: '' },
})

/** Creates the conversations as a newly loaded page does. */
function openPage(user = 'ann') {
  return createRoot((dispose) => {
    const store = createTaskAgentController(() => sessionOf(user))
    pages.push(dispose)
    const begin = (body: string) => store.beginPrompt('task', 'p', { body, attachments: [] })
    return { store, begin }
  })
}

const fromCloud = (store: ReturnType<typeof openPage>['store'], items: TaskTimelineItem[]) =>
  store.changeFromCloud('task', (existing) => takeFromCloud(existing, items, mergeCloudItems))
const _binding = bindingOf('task')
const fileOf = (user: string, taskId = 'task') => `users/${user}/task-agent-messages/${taskId}.json`
const stored = (user = 'ann', taskId = 'task'): TaskTimelineItem[] =>
  JSON.parse(files.get(fileOf(user, taskId)) ?? '[]')
const bodies = (items: TaskTimelineItem[]) => items.map(({ body }) => body)

const message = (id: string, minute: number, more: object = {}): TaskTimelineItem => ({
  id,
  role: 'user',
  author: 'Ann',
  body: id,
  createdAt: '10:00',
  createdAtIso: new Date(Date.UTC(2026, 0, 1, 10, minute)).toISOString(),
  ...more,
})
const history = (count: number) => Array.from({ length: count }, (_, n) => message(`m${n + 1}`, n))
const operation = (more: Partial<TaskOperation> = {}): TaskOperation => ({
  operationId: 'sync-1',
  domain: 'git',
  action: 'sync',
  status: 'running',
  title: 'Sync & Push',
  steps: [],
  startedAt: '2027-01-01T10:00:00.000Z',
  ...more,
})

test('a prompt and its streamed answer are there once, also after a restart', async () => {
  const { store, begin } = openPage()
  for (let times = 0; times < 2; times++) void begin('Fix it')
  expect(store.sessionForTask('task')?.status).toBe('working')
  expect(store.writeAnswer('task', 'p', 3, 'ne')).toBe(false)
  expect(store.writeAnswer('task', 'p', 0, 'Don')).toBe(true)
  expect(store.writeAnswer('task', 'p', 2, 'ne')).toBe(true)
  store.appendSystemMessage('task', 'Meanwhile')
  expect(bodies(store.messagesForTask('task'))).toEqual(['Fix it', 'Done', 'Meanwhile'])
  for (let times = 0; times < 2; times++)
    void store.endPrompt('task', 'p', { text: 'Done.', durationMs: 1234.4 })
  store.writeAnswer('task', 'p', 5, ' A late piece')
  store.attachChangeSummaryToAssistantMessage('task', 'p', {
    totalFiles: 1,
    totalAdded: 1,
    totalDeleted: 0,
    files: [],
  })
  expect(store.sessionForTask('task')?.status).toBe('connected')
  await store.save()

  const restarted = openPage().store
  expect(await restarted.loadForCurrentUser()).toEqual([])
  await restarted.hydrateMessagesForTask('task')
  const shown = restarted.messagesForTask('task')
  expect(bodies(shown)).toEqual(['Fix it', 'Done.', 'Meanwhile'])
  expect(shown).toEqual(store.messagesForTask('task'))
  expect(shown[0]).toMatchObject({ role: 'user', author: 'ann <ann@example.com>' })
  expect(shown[1]).toMatchObject({ durationMs: 1234, changeSummary: { totalFiles: 1 } })
  expect(restarted.sessionForTask('task')).toEqual(store.sessionForTask('task'))
})

test.each([
  ['an answer without its text', {}, []],
  ['a failure', { reason: 'No network.' }, ['No network.']],
])('%s keeps what was written, on disk and for the cloud', async (_name, end, reason) => {
  const { store, begin } = openPage()
  void begin('Fix it')
  store.writeAnswer('task', 'p', 0, 'Half an answer ')
  expect(bodies(store.messagesForRemote('task'))).toEqual(['Fix it'])
  await store.endPrompt('task', 'p', { ...end, durationMs: 5 })
  const left = ['Fix it', 'Half an answer', ...reason]
  expect(bodies(store.messagesForTask('task'))).toEqual(left)
  expect(store.messagesForTask('task')[1]).toMatchObject({ durationMs: 5 })
  expect(bodies(store.messagesForRemote('task'))).toEqual(left)
  expect(store.sessionForTask('task')?.status).toBe('connected')
  expect(bodies(stored())).toEqual(left)
})

test('a stop shows at once, and goes when it has failed', () => {
  const { store, begin } = openPage()
  void begin('Fix it')
  const shown = () => bodies(store.messagesForTask('task')).map((body) => body.slice(0, 15))
  store.showStop('task', 'p', 'Codex')
  expect(shown()).toEqual(['Fix it', 'Current request'])
  expect(bodies(store.messagesForRemote('task'))).toEqual(['Fix it'])
  store.takeBackStop('task', 'p')
  void store.endPrompt('task', 'p', { images: [{ id: 'i' }] as never })
  expect(shown()).toEqual(['Fix it', 'Generated image'])
})

test('an answer that is cut off by the end of the page goes on in one piece', async () => {
  const { store, begin } = openPage()
  void begin('Fix it')
  store.writeAnswer('task', 'p', 0, 'Half an ans')
  await store.save()
  const restarted = openPage().store
  expect(await restarted.loadForCurrentUser()).toEqual(['task'])
  await restarted.hydrateMessagesForTask('task')
  restarted.writeAnswer('task', 'p', 11, 'wer')
  void restarted.endPrompt('task', 'p', {})
  expect(bodies(restarted.messagesForTask('task'))).toEqual(['Fix it', 'Half an answer'])
})

test('the cloud takes what waits, and its copies never touch that', async () => {
  const { store } = openPage()
  await store.hydrateMessagesForTask('task')
  store.upsertTaskOperation('task', operation())
  store.appendSystemMessage('task', 'Mine')
  const [running, mine] = store.messagesForRemote('task')
  fromCloud(store, [{ ...mine!, body: 'Older' }, message('theirs', 1)])
  expect(bodies(store.messagesForTask('task'))).toEqual(['theirs', running!.body, 'Mine'])
  store.confirmSent('task', [running!, mine!], [running!, mine!].map(withoutLocalMetadata))
  // The running operation stays unsent until it ends.
  expect(store.messagesForRemote('task')).toEqual([running])
  fromCloud(store, [{ ...withoutLocalMetadata(mine!), body: 'Corrected elsewhere' }])
  expect(store.messagesForTask('task').at(-1)?.body).toBe('Corrected elsewhere')
})

test('a long conversation opens with its newest page, whatever came before it was read', async () => {
  files.set(fileOf('ann'), JSON.stringify(history(45)))
  const { store } = openPage()
  const seen = () => {
    const shown = store.messagesForTask('task')
    return [shown[0]!.id, shown.length, store.hasOlderLocalMessages('task')]
  }
  store.appendSystemMessage('task', 'Early')
  await store.hydrateMessagesForTask('task')
  expect(seen()).toEqual(['m17', 30, true])
  fromCloud(store, [message('from the cloud', 3)])
  expect(seen()).toEqual(['m17', 30, true])
  expect(store.loadOlderLocalMessages('task')).toBe(true)
  expect(seen()).toEqual(['m1', 47, false])
  expect(store.loadOlderLocalMessages('task')).toBe(false)
  fromCloud(store, [message('older', -5)])
  expect(seen()).toEqual(['older', 48, false])
  void store.save()
  await vi.waitFor(() => expect(stored()).toHaveLength(48))
})

test('a file that cannot be read is never replaced', async () => {
  files.set(fileOf('ann'), JSON.stringify(history(2)))
  vi.spyOn(bridge.cache, 'readJson').mockRejectedValueOnce(new Error('busy'))
  const { store } = openPage()
  await store.hydrateMessagesForTask('task')
  store.appendSystemMessage('task', 'New')
  void store.save()
  await vi.waitFor(() => expect(bodies(stored())).toEqual(['m1', 'm2', 'New']))
})

test('what another version has written stays in the file as it is, also beside the copy of the cloud', async () => {
  const payload = operation({ action: 'bisect' as 'sync', status: 'paused' as 'failed' })
  const others = [
    message('poll', 1, { kind: 'poll', role: 'system', payload: { votes: 3 } }),
    message('card', 2, { kind: 'operation', role: 'system', payload }),
    message('answer', 3, { role: 'critic' }),
  ]
  files.set(fileOf('ann'), JSON.stringify([...others, { id: 'half' }]))
  const { store } = openPage()
  await store.hydrateMessagesForTask('task')
  const remote = { ...others[1], createdAt: '2027-01-01T10:02:00.000Z' } as unknown as TaskMessage
  fromCloud(store, [mapMessage(remote)])
  store.appendSystemMessage('task', 'Later')
  await store.save()
  expect(stored().slice(0, 3)).toMatchObject(others.map(({ createdAt: _, ...item }) => item))
  expect(bodies(store.messagesForTask('task'))).toEqual(['poll', 'card', 'answer', 'Later'])
})

test('a burst of changes is one write and one label, and a repeated cloud page is neither', async () => {
  vi.useFakeTimers()
  const write = vi.spyOn(bridge.cache, 'writeListEnd')
  files.set(fileOf('ann'), JSON.stringify(history(1)))
  const { store } = openPage()
  await store.hydrateMessagesForTask('task')
  for (const body of ['a', 'b', 'c']) store.appendSystemMessage('task', body)
  expect(store.savedVisible()).toBe(false)
  await vi.advanceTimersByTimeAsync(400)
  const writes = () => write.mock.calls.filter(([key]) => key === fileOf('ann')).length
  expect([writes(), store.savedVisible()]).toEqual([1, true])
  await vi.advanceTimersByTimeAsync(1400)
  expect(store.savedVisible()).toBe(false)
  const before = store.messagesForTask('task')
  const echo = before.map((item) => ({ ...item, kind: 'chat', attachments: [] }) as TaskTimelineItem)
  fromCloud(store, echo)
  await vi.advanceTimersByTimeAsync(400)
  expect(writes()).toBe(1)
  expect(store.messagesForTask('task').every((item, index) => item === before[index])).toBe(true)
})

test('the states of a Git operation are one message, at the time of the first', () => {
  const { store } = openPage()
  store.upsertTaskOperation('task', operation())
  const [first] = store.messagesForTask('task')
  store.appendSystemMessage('task', 'After')
  store.upsertTaskOperation('task', operation({ status: 'failed', filesChanged: 0, error: 'Refused' }))
  expect(store.messagesForTask('task')).toMatchObject([
    {
      id: 'message-operation-sync-1',
      createdAtIso: first!.createdAtIso,
      body: 'Sync & Push: Failed\nFiles changed: 0\nError: Refused',
    },
    { body: 'After' },
  ])
  store.upsertTaskOperation('task', operation({ operationId: 'x', title: ' ' }))
  expect(store.messagesForTask('task')).toHaveLength(2)
})

test('an operation that the end of the page cut off does not run for ever', async () => {
  const { store } = openPage()
  store.upsertTaskOperation('task', operation())
  void store.save()
  await vi.waitFor(() => expect(stored()).toHaveLength(1))
  const restarted = openPage().store
  restarted.upsertTaskOperation('task', operation({ operationId: 'sync-2' }))
  await restarted.hydrateMessagesForTask('task')
  expect(restarted.messagesForTask('task')).toMatchObject([
    {
      payload: { status: 'cancelled' },
      body: expect.stringMatching(/^Sync & Push: Cancelled\nQuillmere was closed /),
    },
    { payload: { status: 'running' } },
  ])
})

test('a session is kept while something of it is still to come', async () => {
  const old = {
    taskId: 'task',
    sessionId: 'local-1',
    status: 'connected',
    codexThreadId: 'thread',
    runtime: 'codex-app-server',
    unsent: true,
    createdAt: '2026-01-01T10:00:00.000Z',
    updatedAt: '2026-01-01T10:00:00.000Z',
  }
  const atRest = { ...old, taskId: 'rest', unsent: undefined }
  const sessions = 'users/ann/task-agent-sessions.json'
  const newer = { ...old, taskId: 'newer', status: 'asleep' }
  files.set(sessions, JSON.stringify({ sessions: { task: old, rest: atRest, newer } }))
  const { store, begin } = openPage('ann')
  await store.loadForCurrentUser()
  expect(store.sessionForTask('task')).toEqual(old)
  void begin('Fix it')
  expect(store.sessionForTask('task')?.status).toBe('working')
  // Each turn writes this file, so it must not keep idle sessions.
  const stored = () => Object.keys(JSON.parse(files.get(sessions)!).sessions)
  await store.save()
  expect(stored()).toEqual(['task', 'newer'])
  expect([store.sessionForTask('newer'), store.unsentTasks()]).toEqual([undefined, ['task']])
  store.forgetSession('task')
  await store.save()
  expect(JSON.parse(files.get(sessions)!)).toEqual({ sessions: { newer } })
})

test('the one file of older versions is taken apart and goes only when all of it is stored', async () => {
  const older = 'users/ann/task-agent-state.json'
  const session = { taskId: 'task', sessionId: 's', status: 'working', createdAt: '', updatedAt: '' }
  const messages = { task: [message('m1', 1, { body: 'older' }), message('m2', 2)], other: history(1) }
  files.set(older, JSON.stringify({ sessions: { task: session, wrong: session }, messages }))
  files.set(fileOf('ann'), JSON.stringify([message('m1', 1, { body: 'newer' })]))
  const writeJson = bridge.cache.writeJson
  bridge.cache.writeJson = async (key, value) => !key.includes('other') && writeJson(key, value)
  await openPage().store.loadForCurrentUser()
  expect(files.has(older)).toBe(true)
  bridge.cache.writeJson = writeJson
  const { store } = openPage()
  await store.loadForCurrentUser()
  expect(files.has(older)).toBe(false)
  expect([bodies(stored()), bodies(stored('ann', 'other'))]).toEqual([['newer', 'm2'], ['m1']])
  expect(store.sessionForTask('task')?.sessionId).toBe('s')
  expect(store.sessionForTask('wrong')).toBeUndefined()
})
