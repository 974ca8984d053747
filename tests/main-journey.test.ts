// The main journey, step by step in the real application: sign up, create a project, a workflow and a task, let the
// agent work, and push its changes. The cloud service behaves in all the ways in which other services may differ
// (`ServerQuirks`).
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  commitAll,
  emptyFolder,
  emptyOrigin,
  git,
} from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { type SshHost, sshMissing, startSshHost } from '../app/desktop/src/main/workspace/testing/sshd.ts'
import type { ServerQuirks } from '../services/cloud/src/server-quirks.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

let app: Driven
const ada = { email: 'ada@example.com', password: 'pass-word-of-ada', displayName: 'Ada' }
const quirks: ServerQuirks = {
  rejectsPages: true,
  requiresUserAgent: true,
  compresses: true,
  allowsCaching: true,
  blocksScripts: true,
  closesConnections: true,
  delayMs: 50,
  isTerse: true,
  sortsByArrival: true,
  oneDesktop: 'first',
}
const origin = emptyOrigin()
let host: SshHost | undefined
const address = 'https://git.example.com/mere.git'

beforeAll(async () => {
  await build()
  // Start the SSH host first: it adds an `ssh` program to the search path of the application.
  if (!sshMissing) host = await startSshHost()
  app = await openApplication({ cloud: { quirks } })
  // Make Git use the local repository in place of the project's URL, on the SSH host as well.
  git(origin, 'config', '--global', `url.${origin}.insteadOf`, address)
})
afterAll(() => app?.close())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const press = (name: string) => button(name).click()
const fill = (label: string, text: string) => app.page.getByLabel(label, { exact: true }).fill(text)
const dialogCloses = () => app.page.getByRole('dialog').waitFor({ state: 'detached' })
const shows = (text: string) => app.page.getByText(text, { exact: true }).waitFor()
const composer = () => app.page.getByPlaceholder(/^Ask the agent /)
/** Returns the card of a Git operation in the conversation. */
const card = (title: string) => app.page.getByRole('status').filter({ hasText: title })
const openTask = () => app.page.getByRole('button', { name: '#1 Say hello' }).first().click()
async function prompt(text: string): Promise<void> {
  await composer().fill(text)
  await composer().press('Enter')
}

test('a new user makes a project, a workflow and a task with its worktree', async () => {
  await press('Create account')
  await fill('Email', ada.email)
  await fill('Name', ada.displayName)
  await fill('Password', ada.password)
  await press('Send code')
  await app.page.getByRole('status').waitFor()
  await fill('Email code', app.cloud.emailCode(ada.email, 'register')!)
  await press('Create account')

  await button('New Project').first().click()
  await fill('Project name *', 'Mere')
  await fill('Git repository URL *', address)
  await press('Test')
  await app.page.getByRole('status').filter({ hasText: 'Repository is reachable but empty.' }).waitFor()
  await press('Create Project')
  await dialogCloses()
  // The repository was empty, so the application has created the first commit.
  expect(git(origin, 'ls-tree', '--name-only', 'main')).toContain('README.md')

  // There is no workflow yet, so this button opens the dialog that creates the first one.
  await button('Workflows').first().click()
  await fill('Name *', 'Release')
  await press('Save')
  await dialogCloses()

  // While there are no tasks, the empty area of the window offers this button, too.
  await button('Create task').last().click()
  await fill('Title *', 'Say hello')
  await fill('Working branch', 'task/hello')
  app.answerDialog(emptyFolder('code'))
  await press('Choose local directory')
  await press('Save')
  await dialogCloses()
  await app.page.getByRole('heading', { name: '#1 Say hello' }).first().waitFor()
  // The composer has the focus, ready for the first prompt.
  await expect.poll(() => composer().evaluate((box) => box === document.activeElement)).toBe(true)
})

test('the agent works on a prompt, and its answer is there with what it changed', async () => {
  await prompt(
    `Greet the world.${'\nTake your time.'.repeat(60)}\n@run echo hello > hello.txt\n@say There is a greeting now.`,
  )
  await shows('There is a greeting now.')
  await shows('Files changed: 1')
})

test('the change is committed with a message of its own and pushed', async () => {
  await press('Commit')
  await card('Commit').getByText('Completed').waitFor()
  // The result of the operation is shown even if the user has scrolled up.
  await app.page.getByLabel('Conversation', { exact: true }).evaluate((view) => view.scrollTo(0, 0))
  await press('Task Git actions')
  await app.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/hello')
  await card('Sync & Push').getByText('Completed').waitFor()
  await expect.poll(async () => (await card('Sync & Push').boundingBox())!.y).toBeLessThan(900)
  expect(git(origin, 'show', 'task/hello:hello.txt')).toBe('hello')
  expect(git(origin, 'log', '-1', '--format=%an %s', 'task/hello')).toMatch(/^Ada \[Feature\] /)
})

test('the work goes on at another machine, and its words are here as well', async () => {
  const office = app
  app = await openApplication({ env: { QUILLMERE_LOCAL_CLOUD: office.cloud.url } })
  await fill('Email', ada.email)
  await fill('Password', ada.password)
  await press('Sign in')
  await openTask()
  await shows('There is a greeting now.')
  await press('Repair')
  app.answerDialog(emptyFolder('home'))
  await app.page.getByRole('button', { name: /^Create managed clone/ }).click()
  await app.page.getByText('Workspace ready.').first().waitFor()
  await prompt('@run cat hello.txt > copy.txt\n@say Copied at home.')
  await shows('Copied at home.')
  await press('Commit')
  await press('Task Git actions')
  await app.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/hello')
  await expect.poll(() => git(origin, 'ls-tree', '--name-only', 'task/hello')).toContain('copy.txt')
  const told = () => JSON.stringify(office.cloud.requests('POST /projects/*/workflows/*/tasks/*/messages'))
  await expect.poll(told).toContain('"Copied at home."')
  await app.close()

  app = office
  await app.page.reload()
  await openTask()
  await shows('Copied at home.')
})

test('when somebody else has changed the same line, the agent resolves it and both changes arrive', async () => {
  const other = emptyFolder('other')
  git(other, 'clone', '-q', origin, '.')
  commitAll(other, 'Morning', { 'hello.txt': 'good morning\n' })
  git(other, 'push', '-q', 'origin', 'main')
  const pushToMain = async () => {
    await press('Task Git actions')
    await app.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
    await app.page.getByRole('radio', { name: 'Other branch' }).check()
    await press('Sync & Push to main')
  }
  await pushToMain()
  await button('Resolve with AI').waitFor()
  await prompt(
    `@run printf 'good morning\\nhello\\n' > hello.txt && git add . && GIT_EDITOR=true git rebase --continue
@say Both greet now.`,
  )
  await shows('Both greet now.')
  await button('Resolve with AI').waitFor({ state: 'detached' })
  await pushToMain()
  await expect.poll(() => git(origin, 'show', 'main:hello.txt')).toBe('good morning\nhello')
})

/** Simulates that the user returns to the window, which then updates the list of changes. Resolves to true if there is
 * nothing to commit. */
async function lookAgain(): Promise<boolean> {
  await app.page.evaluate(() => dispatchEvent(new Event('focus')))
  await sleep(300)
  return button('Commit').isDisabled()
}

test.skipIf(sshMissing)('the same road leads over an SSH host', async () => {
  const folder = emptyFolder('remote')
  await press('Create task')
  await fill('Title *', 'Far away')
  await fill('Working branch', 'task/far')
  await app.page.getByRole('tab', { name: 'SSH' }).click()
  await fill('SSH target *', host!.target)
  await fill('Workspace directory *', folder)
  await app.page.keyboard.press('Tab')
  await press('Save')
  await dialogCloses()
  await prompt('@run quillmere-remote-exec --shell "pwd > where.txt"\n@say I was [there](where.txt).')
  await app.page.getByRole('link', { name: 'there' }).click()
  await app.page.getByText(`+${folder}`).waitFor()
  await app.page.keyboard.press('Escape')
  await press('Commit')
  await card('Commit').getByText('Completed').waitFor()
  await press('Task Git actions')
  await app.page.getByRole('menuitem', { name: 'Sync & Push' }).click()
  await press('Sync & Push to task/far')
  await card('Sync & Push').getByText('Completed').waitFor()
  expect(git(origin, 'show', 'task/far:where.txt')).toContain(folder)

  const tree = join(folder, 'mere', '.worktrees', readdirSync(join(folder, 'mere', '.worktrees'))[0]!)
  const ticks = join(tree, 'ticks')
  await prompt('@run quillmere-remote-exec "while :; do echo tick >> ticks; sleep 0.05; done"')
  await expect.poll(() => existsSync(ticks)).toBe(true)
  await press('Stop')
  await button('Stop').waitFor({ state: 'detached' })
  const size = statSync(ticks).size
  await sleep(500)
  expect(statSync(ticks).size).toBe(size)

  // Simulate changes that the user makes on the host with a terminal or a remote editor. The page must show them.
  rmSync(ticks)
  await expect.poll(lookAgain).toBe(true)
  writeFileSync(join(tree, 'by-hand.txt'), 'here\n')
  await expect.poll(lookAgain).toBe(false)
  await openTask()
})

test('a reload in the middle of a turn and a restart after it lose nothing', async () => {
  await prompt('@run sleep 2\n@say Slow, but here.')
  await app.page.getByRole('button', { name: 'Stop' }).waitFor()
  await app.page.reload()
  await openTask()
  await shows('Slow, but here.')
  await app.restart()
  await openTask()
  for (const text of ['There is a greeting now.', 'Slow, but here.']) await shows(text)
  await prompt('@say Still the same thread.')
  await shows('Still the same thread.')
})

test('without a network everything is still there, and with it again the work goes on', async () => {
  await app.cloud.offline(true)
  await app.page.reload()
  await openTask()
  await shows('Still the same thread.')
  const notices = app.page.getByText('Quillmere cannot be reached.')
  await notices.first().waitFor()
  await prompt('@say Back again.')
  await shows('@say Back again.')
  await app.cloud.offline(false)
  await shows('Back again.')
  await expect.poll(() => notices.count()).toBe(0)
})

test("the day's log tells of a set-up, a turn and a stop", async () => {
  const begun = new Date().toISOString()
  // This task was created on another machine, so it has no worktree here.
  const call = caller(app.cloud.url, app.cloud.account(ada).session.token)
  const first = async (path: string) => `${path}/${(await call(`GET ${path}`)).body.items[0].id}`
  const workflow = await first(`${await first('/projects')}/workflows`)
  const task = { title: 'From afar', type: 'dev', sourceBranch: 'main', workingBranch: 'task/afar' }
  await call(`POST ${workflow}/tasks`, task)
  await app.page.reload()
  await app.page.getByRole('button', { name: 'From afar' }).first().click()
  await press('Repair')
  app.answerDialog(emptyFolder('clone'))
  await app.page.getByRole('button', { name: /^Create managed clone/ }).click()
  await app.page.getByText('Workspace ready.').first().waitFor()
  await prompt('@run sleep 60')
  await app.page.getByText('Started command').waitFor()
  for (const text of ['@say Dropped.', '@say Newest.']) await prompt(text)
  await press('Stop')
  await shows('Newest.')

  const expected = `
    repair_requested setup_requested setup_input_ready setup_task_job_started setup_job_id_received
    setup_started setup_progress_received setup_finished setup_task_job_finished setup_job_complete_received
    setup_result_applied
    turn_state_phase_changed prompt_start_step codex_request_started codex_phase0_requested session_spawn
    jsonrpc_request_sent jsonrpc_notification_sent thread_started turn_start queued_request_added
    codex_cancel_requested turn_cancel_requested turn_interrupted codex_cancel_finished codex_phase0_finished
    turn_state_cleared queued_latest_request_drained queued_request_drained
    turn_completed codex_result_received assistant_message_appended`
  const logs = join(app.quillmereHome, 'logs')
  const missing = () => {
    const lines = readdirSync(logs).flatMap((file) => readFileSync(join(logs, file), 'utf8').split('\n'))
    const records = lines.filter(Boolean).map((line) => JSON.parse(line))
    const events = records.filter(({ ts }) => ts >= begun).map(({ event }) => event)
    return expected
      .trim()
      .split(/\s+/)
      .filter((event) => !events.includes(event))
  }
  await expect.poll(missing).toEqual([])
})
