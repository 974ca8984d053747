import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Cloud, startCloud } from '@quillmere/cloud/server'
import type { AuthSession, TaskMessage, TaskOperation } from '@quillmere/domain/cloud-records'
import { createRoot, createSignal } from 'solid-js'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { callApi } from '../cloud/records.ts'
import { createTask } from '../cloud/tasks.ts'
import { createWorkflow } from '../cloud/workflows.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { listTaskMessages, mapMessage } from './message-api.ts'
import { cloudLacksMessages, createTaskMessageSyncController } from './message-sync.ts'
import { createTaskAgentController } from './task-agent.ts'
import type { TaskTimelineItem } from './timeline.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmere-cloud-'))
const route = 'POST /projects/*/workflows/*/tasks/*/messages'
let cloud: Cloud
let ann: AuthSession
let bob: AuthSession
let projectId: string
let workflowId: string

beforeAll(async () => {
  cloud = await startCloud({ dataFolder: folder, pageOrigin: 'https://app.quillmere.localhost' })
  const { log } = installMemoryBridge({ apiUrl: cloud.url })
  logged = log
  const person = (name: string) =>
    cloud.account({ email: `${name}@example.com`, password: 'secret-password', displayName: name })
  ann = person('ann')
  bob = person('bob')
  const { token } = ann.session
  const project = { name: 'Mere', repositoryUrl: 'u', memberEmails: [bob.user.email] }
  const made = await callApi<{ project: { id: string } }>(token, 'POST', '/projects', project)
  projectId = made!.project.id
  const workflow = { name: 'Main', description: '', workflowRules: '' }
  workflowId = (await createWorkflow(token, projectId, workflow)).id
})
let logged: { event: string }[]
const pages: (() => void)[] = []
afterEach(() => {
  vi.useRealTimers()
  for (const dispose of pages.splice(0)) dispose()
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true })
})

/** A page with the conversation of a new task. */
async function openPage() {
  const { token } = ann.session
  const task = await createTask(token, projectId, workflowId, {
    title: 'Fix it',
    description: '',
    type: 'dev',
    sourceBranch: 'origin/main',
    workingBranch: 'task/fix',
    trackingBranch: '',
  })
  const context = { token, projectId, workflowId, taskId: task.id }
  const [session, setSession] = createSignal<AuthSession | null>(ann)
  return createRoot((dispose) => {
    pages.push(dispose)
    const store = createTaskAgentController(session)
    const showSavedLabel = vi.fn()
    const sync = createTaskMessageSyncController({
      debounceMs: 20,
      chunkSize: 50,
      messagesForRemote: store.messagesForRemote,
      mergeMessages: store.mergeMessages,
      showSavedLabel,
      logEvent: (_level, _scope, event) => logged.push({ event }),
    })
    const mine = ({ path }: { path: string }) => path.includes(task.id)
    /** How many messages each request brought. */
    const requests = () =>
      cloud
        .requests(route)
        .filter(mine)
        .map(({ body }) => (body as { messages: unknown[] }).messages.length)
    return { task, context, store, sync, showSavedLabel, requests, setSession }
  })
}

const bodies = (items: TaskTimelineItem[]) => items.map(({ body }) => body)
const operation = (steps: number): TaskOperation => ({
  operationId: 'o',
  domain: 'git',
  action: 'sync',
  status: 'running',
  title: 'Sync & Push',
  steps: Array.from({ length: steps }, (_, step) => ({ level: 'info', message: `Step ${step}` })),
  startedAt: '2027-01-01T10:00:00.000Z',
})

test('a conversation comes back from the cloud as it was sent, and the answer changes nothing', async () => {
  const { task, context, store, sync, showSavedLabel, requests } = await openPage()
  store.appendSystemMessage(task.id, 'Ready')
  store.upsertTaskOperation(task.id, operation(1))
  store.continuePrompt(task.id, null)
  store.appendAssistantDelta(task.id, 'An answer')
  store.stopPrompt(task, 7)
  const before = store.messagesForTask(task.id)
  for (let time = 0; time < 3; time++) sync.schedule(context)
  await vi.waitFor(() => expect(showSavedLabel).toHaveBeenCalled())
  expect(requests()).toEqual([4])
  expect(store.messagesForTask(task.id).every((item, place) => item === before[place])).toBe(true)

  const newest = await listTaskMessages(context.token, projectId, workflowId, task.id, { limit: 3 })
  const older = await listTaskMessages(context.token, projectId, workflowId, task.id, {
    cursor: newest.nextCursor,
  })
  expect(older.nextCursor).toBeNull()
  const elsewhere = (await openPage()).store
  elsewhere.mergeMessages(task.id, newest.items)
  elsewhere.mergeMessages(task.id, older.items)
  expect(elsewhere.messagesForTask(task.id)).toMatchObject(before)
})

test('a long conversation goes in pieces; a failure ends the batch, and it is tried again', async () => {
  const { task, context, store, sync, showSavedLabel, requests } = await openPage()
  for (let count = 0; count < 120; count++) store.appendSystemMessage(task.id, `Note ${count}`)
  await store.hydrateMessagesForTask(task.id)
  while (await store.loadOlderLocalMessages(task.id)) {}
  const first = cloud.hold(route)
  sync.schedule(context)
  await first.arrived
  cloud.cut(route)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  first.release()
  await vi.waitFor(() => expect(logged.at(-1)?.event).toBe('sync_failed'))
  expect([requests(), showSavedLabel.mock.calls.length]).toEqual([[50, 50], 0])
  await vi.advanceTimersByTimeAsync(30_000)
  vi.useRealTimers()
  await vi.waitFor(() => expect(showSavedLabel).toHaveBeenCalled())
  expect(requests()).toEqual([50, 50, 50, 20])
})

test('what changes while a batch is on its way stays, and follows in one more', async () => {
  const { task, context, store, sync, requests, showSavedLabel } = await openPage()
  store.upsertTaskOperation(task.id, operation(1))
  const slow = cloud.hold(route)
  sync.schedule(context)
  await slow.arrived
  store.upsertTaskOperation(task.id, operation(3))
  for (const body of ['a', 'b', 'c']) {
    store.appendSystemMessage(task.id, body)
    sync.schedule(context, { delayMs: 0 })
    await new Promise((done) => setTimeout(done, 5))
  }
  slow.release()
  await vi.waitFor(() => expect(showSavedLabel).toHaveBeenCalledTimes(2))
  expect(requests()).toEqual([1, 4])
  expect(store.messagesForTask(task.id)[0]).toMatchObject({ payload: { steps: { length: 3 } } })
})

test('what another machine has changed in the cloud since it was read here stays', async () => {
  const { task, context, store, sync, showSavedLabel } = await openPage()
  const elsewhere = await openPage()
  const newest = async () => (await listTaskMessages(context.token, projectId, workflowId, task.id)).items
  const saved = (label: typeof showSavedLabel, times: number) =>
    vi.waitFor(() => expect(label).toHaveBeenCalledTimes(times))
  store.upsertTaskOperation(task.id, operation(1))
  sync.schedule(context)
  await saved(showSavedLabel, 1)
  elsewhere.store.mergeMessages(task.id, await newest())
  store.upsertTaskOperation(task.id, { ...operation(1), status: 'success' })
  sync.schedule(context)
  await saved(showSavedLabel, 2)
  elsewhere.store.appendSystemMessage(task.id, 'From elsewhere')
  elsewhere.sync.schedule(context)
  await saved(elsewhere.showSavedLabel, 1)
  expect(await newest()).toMatchObject([{ payload: { status: 'success' } }, { body: 'From elsewhere' }])
})

test('an answer that comes after the sign-out reaches nobody', async () => {
  const { task, context, store, sync, showSavedLabel, setSession, requests } = await openPage()
  store.appendSystemMessage(task.id, "Ann's")
  const slow = cloud.hold(route)
  sync.schedule(context)
  await slow.arrived
  store.appendSystemMessage(task.id, 'Not sent any more')
  sync.schedule(context, { delayMs: 0 })
  await new Promise((done) => setTimeout(done, 5))
  store.reset()
  setSession(bob)
  sync.clearAll()
  store.appendSystemMessage(task.id, "Bob's")
  slow.release()
  await vi.waitFor(() => expect(cloud.requests(route).at(-1)?.status).toBe(200))
  await new Promise((done) => setTimeout(done, 20))
  expect(bodies(store.messagesForTask(task.id))).toEqual(["Bob's"])
  expect([requests(), showSavedLabel.mock.calls.length]).toEqual([[1], 0])
})

test('what the cloud never got is noticed when its newest page comes', async () => {
  const { task, context, store, sync, showSavedLabel } = await openPage()
  const newest = () => listTaskMessages(context.token, projectId, workflowId, task.id, { limit: 2 })
  const lacks = async () => cloudLacksMessages(await newest(), store.messagesForRemote(task.id))
  for (const body of ['a', 'b', 'c']) store.appendSystemMessage(task.id, body)
  expect(await lacks()).toBe(true)
  sync.schedule(context)
  await vi.waitFor(() => expect(showSavedLabel).toHaveBeenCalled())
  expect(await lacks()).toBe(false)
  store.appendSystemMessage(task.id, 'd')
  expect(await lacks()).toBe(true)
})

const remote: TaskMessage = { id: 'm', role: 'assistant', author: 'A', body: 'B', createdAt: '09:15' }
const time = '2027-01-01T09:15:00Z'

test.each<[string, object, object]>([
  ['a time without milliseconds', { createdAtIso: time }, { createdAtIso: '2027-01-01T09:15:00.000Z' }],
  ['a time in the older field', { createdAt: time }, { createdAtIso: '2027-01-01T09:15:00.000Z' }],
  ['a time that is none', { createdAtIso: '2027-01-01' }, { createdAt: '09:15', createdAtIso: undefined }],
  [
    'an operation',
    { kind: 'operation', payload: operation(1) },
    { kind: 'operation', role: 'system', payload: operation(1), attachments: undefined },
  ],
  ['a notice without its tone', { kind: 'notice' }, { role: 'system', attachments: undefined }],
  ['a duration', { durationMs: 12.4 }, { durationMs: 12 }],
  ['no duration', { durationMs: '12' }, { durationMs: undefined }],
  ['attachments that are no list', { attachments: {} }, { attachments: [] }],
])('%s of the cloud is understood', (_name, given, expected) => {
  const usual = { ...remote, createdAt: expect.any(String), attachments: [] }
  expect(mapMessage({ ...remote, ...given })).toEqual({ ...usual, ...expected })
})
