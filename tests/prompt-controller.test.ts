// A remote command (a prompt that the user sends from another device) in the built application: the page takes it from
// the cloud, the real Codex works with a scripted model, and the answer is stored in the cloud.
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { AuthSession, TaskMessage } from '@quillmere/domain/cloud-records'
import type { Dialog } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import type { startCloud } from '../services/cloud/src/server.ts'
import { caller, taskList } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'
import { until } from './testing/agent-turns.ts'
import { readyBinding } from './testing/ready-binding.ts'

declare const quillmere: DesktopBridge

let app: Driven & { cloud: Awaited<ReturnType<typeof startCloud>> }
let ann: AuthSession
beforeAll(async () => {
  await build()
  app = (await openApplication()) as typeof app
  ann = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
})
afterAll(() => app?.close())

/** Creates a task with a worktree on this machine, and signs Ann in. */
async function openTask(title: string) {
  const person = caller(app.cloud.url, ann.session.token)
  const path = await taskList(person)
  const [, , projectId = '', , workflowId = ''] = path.split('/')
  const fields = { title, type: 'dev', sourceBranch: 'main', workingBranch: 'main' }
  const { id } = (await person(`POST ${path}`, fields)).body.task as { id: string }
  const worktreePath = join(app.home, title)
  mkdirSync(worktreePath)
  const git = (...args: string[]) => execFileSync('git', ['-C', worktreePath, ...args])
  git('init', '-q', '-b', 'main')
  git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'First')
  const binding = readyBinding({ taskId: id, projectId, workflowId }, worktreePath)
  await app.page.evaluate(
    async ([session, binding]) => {
      const { user } = JSON.parse(session!)
      await quillmere.session.save(JSON.parse(session!), null)
      const key = `users/${user.id}/task-workspace-bindings.json`
      await quillmere.cache.writeJson(key, { [JSON.parse(binding!).taskId]: JSON.parse(binding!) })
    },
    [JSON.stringify(ann), JSON.stringify(binding)],
  )
  await app.page.reload()
  const messages = async () => (await person(`GET ${path}/${id}/messages`)).body.items as TaskMessage[]
  const bodies = async () => (await messages()).map(({ role, body }) => `${role}: ${body}`)
  return {
    messages,
    bodies,
    send: (prompt: string) => app.cloud.sendCommand({ taskId: id, prompt }),
    /** Stores a message as if the same user had written it on another machine. */
    sayElsewhere: (body: string) =>
      person(`POST ${path}/${id}/messages`, {
        messages: [
          {
            id: body,
            role: 'user',
            author: 'Ann',
            body,
            createdAt: '',
            createdAtIso: new Date().toISOString(),
          },
        ],
      }),
    has: (message: string) => until(async () => (await bodies()).includes(message)),
  }
}
const statusOf = (id: string) => app.cloud.commands().find((command) => command.id === id)?.status
/** Waits until the model gets a prompt. The status of the remote command changes a moment earlier. */
const agentWorksOn = (words: string) =>
  until(() =>
    app.cloud
      .requests('POST /model/openai/v1/responses')
      .some(({ body }) => JSON.stringify(body).includes(words)),
  )

test('a prompt is worked on, and its answer tells what changed', async () => {
  const { send, messages, has } = await openTask('work')
  const id = send('@run echo hi > made.txt\n@say Made.')
  await has('assistant: Made.')
  // The summary of changed files is added to the answer later, once the worktree has been compared.
  await until(async () => (await messages()).at(-1)?.changeSummary?.files[0]?.path === 'made.txt')
  await until(() => statusOf(id) === 'command_finished')
  const next = send('@say Again.')
  await has('assistant: Again.')
  await until(() => statusOf(next) === 'command_finished')
})

test('an agent hears in its thread what was said on another machine, once', async () => {
  const { send, has, sayElsewhere } = await openTask('home')
  send('@say One.')
  await has('assistant: One.')
  await sayElsewhere('Agreed at home')
  for (const answer of ['Two.', 'Three.']) {
    send(`@say ${answer}`)
    await has(`assistant: ${answer}`)
  }
  const { input } = app.cloud.requests('POST /model/openai/v1/responses').at(-1)!.body as { input: unknown[] }
  const thread = JSON.stringify(input)
  expect(thread).toContain('One.')
  expect(thread.split('Agreed at home')).toHaveLength(2)
})

test('a prompt waits for the turn before it, and a reload in between loses no answer', async () => {
  const { send, bodies, has } = await openTask('reload')
  send('@run sleep 3\n@run sleep 1\n@say One, in the end.')
  await agentWorksOn('One, in the end.')
  await app.page.reload()
  const second = send('@say Two.')
  await has('assistant: Two.')
  expect(await bodies()).toEqual([
    'user: @run sleep 3\n@run sleep 1\n@say One, in the end.',
    'assistant: One, in the end.',
    'user: @say Two.',
    'assistant: Two.',
  ])
  await until(() => statusOf(second) === 'command_finished')
})

test('whoever closes the window is asked while an agent works, and not when the page is loaded anew', async () => {
  const { send, has } = await openTask('cross')
  const asked: Dialog[] = []
  // Listen for dialogs: without a listener, Playwright would confirm each of them immediately.
  app.page.on('dialog', (dialog) => asked.push(dialog))
  send('@run until [ -e go ]; do sleep 0.1; done\n@say Done.')
  await agentWorksOn('say Done.')
  // Click something first: browsers show the question before closing only for a page that the user has used.
  const use = () => app.page.getByText('Projects', { exact: true }).click()
  await use()
  await app.page.reload()
  await use()
  asked.length = 0
  await app.page.close({ runBeforeUnload: true })
  await until(() => asked.length > 0)
  expect(asked[0]!.type()).toBe('beforeunload')
  await asked[0]!.dismiss()
  writeFileSync(join(app.home, 'cross', 'go'), '')
  await has('assistant: Done.')
  app.page.removeAllListeners('dialog')
})

test('a page that comes back in a new process gets the whole answer', async () => {
  const { send, bodies, has } = await openTask('process')
  const prompt = '@slow 3\n@say One two three four five six seven eight nine ten.'
  send(prompt)
  await agentWorksOn('One two')
  await pause(1500)
  // Delay the list of workflows: the turn should end before the page has loaded the list that contains its task.
  const lists = app.cloud.hold('GET /projects/*/workflows')
  // This ends the page's process. The application then loads its page again.
  await app.page.goto('about:blank').catch(() => {})
  await has('assistant: One two three four five six seven eight nine ten.')
  expect(await bodies()).toHaveLength(2)
  lists.release()
})

test('after a restart in the middle of a turn the next prompt goes on in the same thread', async () => {
  const { send, has } = await openTask('restart')
  const lost = send('@run sleep 30\n@say Never.')
  await agentWorksOn('Never.')
  await app.restart()
  await until(() => statusOf(lost) === 'command_failed')
  // If the page takes another remote command together with reporting the failure, that command counts as sent before
  // the failure. So wait for the page's next request.
  await pause(500)
  send('@say Back.')
  await has('assistant: Back.')
  const [call] = app.cloud.requests('POST /model/openai/v1/responses').slice(-1)
  expect(JSON.stringify(call?.body)).toContain('@say Never.')
})

test('what the cloud could not take survives a kill and reaches it later', async () => {
  const { send, bodies } = await openTask('offline')
  const upload = 'POST /projects/*/workflows/*/tasks/*/messages'
  app.cloud.answer(upload, { status: 503 }, 100)
  send('@say Kept.')
  await until(() =>
    app.cloud.requests(upload).some(({ body }) => JSON.stringify(body).includes('"body":"Kept."')),
  )
  await app.kill('main')
  app.cloud.calm()
  expect(await bodies()).toEqual([])
  const page = await app.restart()
  await page.getByText('#1 offline').click()
  await expect.poll(bodies).toEqual(['user: @say Kept.', 'assistant: Kept.'])
})
