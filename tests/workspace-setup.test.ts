// The set-up of a task's worktree in the built application, with the page's own bridge and real Git. Some set-ups are
// interrupted by killing the application.
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type {
  SetupStep,
  TaskWorkspaceBinding,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
} from '@quillmere/domain/workspace-records'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { findBrowser } from '../app/desktop/src/host/find-browser.mjs'
import { defaultWikiScript } from '../app/desktop/src/main/workspace/task-wiki/script.ts'
import {
  heldFiles,
  holdCheckouts,
  writeFiles,
} from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

let app: Driven
let origin: string
let checkout: string

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args], {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
    env: { ...process.env, HOME: app.home },
  }).trimEnd()

beforeAll(async () => {
  await build()
  app = await openApplication()
  origin = join(app.home, 'app.git')
  git(app.home, 'init', '-q', '--bare', '-b', 'main', origin)
  checkout = join(app.home, 'checkout')
  git(app.home, 'clone', '-q', origin, checkout)
  writeFiles(checkout, heldFiles)
  git(checkout, 'checkout', '-q', '-B', 'main')
  git(checkout, 'add', '-A')
  git(checkout, 'commit', '-q', '-m', 'First')
  git(checkout, 'push', '-q', 'origin', 'main')
  writeFileSync(join(checkout, 'open.txt'), 'mine')
})
afterAll(() => app?.close())

const input = (taskId: string, place: Partial<WorkspaceSetupInput>): WorkspaceSetupInput => ({
  projectId: 'prj_1',
  projectName: 'App',
  repositoryUrl: origin,
  preferredLanguage: 'zh-CN',
  workflowId: 'wfl_1',
  taskId,
  workingBranch: `task/${taskId}`,
  gitUserEmail: 'ada@example.com',
  model: 'model',
  thinkingLevel: 'high',
  setupMode: 'existing-repo',
  ...place,
})

/** Starts a set-up as the page does: subscribes to the events first, because some arrive before the id of the job. Then
 * selects the job's events by that id. */
const setUp = (request: WorkspaceSetupInput) =>
  app.page.evaluate(
    (request: string) =>
      new Promise<{ steps: SetupStep[]; result: WorkspaceSetupResult }>((resolve) => {
        const steps: SetupStep[] = []
        let known = ''
        quillmere.workspace.onSetupTaskProgress(({ jobId, step }) => {
          if (jobId === known) steps.push(step)
        })
        quillmere.workspace.onSetupTaskComplete(({ jobId, result }) => {
          if (jobId === known) resolve({ steps, result })
        })
        quillmere.workspace.startSetupTask(JSON.parse(request)).then(({ jobId }) => {
          known = jobId
        })
      }),
    JSON.stringify(request),
  )

test('the page sees every step of a set-up and gets the binding', async () => {
  const { steps, result } = await setUp(input('seen', { existingRepoPath: checkout }))
  expect(result.error).toBeUndefined()
  expect(steps).toEqual(result.steps)
  const taskBinding = result.taskBinding!
  const valid = await app.page.evaluate((binding: string) => {
    const taskBinding: TaskWorkspaceBinding = JSON.parse(binding)
    return quillmere.workspace.validateTask({ taskBinding, workingBranch: taskBinding.workingBranch })
  }, JSON.stringify(taskBinding))
  expect(valid).toMatchObject({ ok: true, taskBinding: { worktreePath: taskBinding.worktreePath } })
  expect(git(checkout, 'status', '--porcelain')).toBe('?? open.txt')
  const log = readFileSync(
    join(app.quillmereHome, 'logs', `quillmere-${new Date().toISOString().slice(0, 10)}.jsonl`),
    'utf8',
  )
  for (const event of ['validate_task_requested', 'validate_task_finished'])
    expect(log.split(`"event":"${event}"`)).toHaveLength(2)
})

test('a set-up that died with the application ends ready the next time', async () => {
  const projectRoot = join(app.home, 'clones')
  const hold = holdCheckouts()
  for (const [taskId, place] of Object.entries({
    worktree: { existingRepoPath: checkout },
    clone: { setupMode: 'managed-clone' as const, projectRoot },
  })) {
    const request = input(taskId, place)
    const isHeld = hold.next()
    setUp(request).catch(() => {})
    await isHeld
    await app.kill('main')
    hold.release()
    await app.restart()
    const { result } = await setUp(request)
    expect(result.error).toBeUndefined()
    expect(git(result.taskBinding!.worktreePath!, 'status', '--porcelain', '--', '*.txt')).toBe('')
  }
  expect(git(checkout, 'branch', '--show-current')).toBe('main')
  expect(git(checkout, 'status', '--porcelain')).toBe('?? open.txt')
})

test('a worklog filters its entries by member', async () => {
  const entry = (user: string, label: string) =>
    `<article data-worklog-entry data-worklog-user="${user}" data-worklog-user-label="${label}">${label}</article>`
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage()
  await page.setContent(`<body>
    <section data-worklog><select id="one" data-worklog-user-filter></select>
      ${entry(' u2 ', 'Zoe')}${entry('u1', 'Ada')}${entry('u1', 'Other')}${entry(' ', 'Nobody')}
      <article data-worklog-entry>Rule</article><table><tr><td>1</td></tr></table></section>
    <section data-worklog><select id="two" data-worklog-user-filter><option value="all">All</option></select>
      ${entry('u3', 'Bo')}</section></body>`)
  await page.evaluate(defaultWikiScript())
  const options = (id: string) => page.locator(`#${id} option`).allInnerTexts()
  expect([await options('one'), await options('two')]).toEqual([
    ['All', 'Ada', 'Zoe'],
    ['All', 'Bo'],
  ])
  const shown = () => page.locator('article:visible').allInnerTexts()
  expect(await shown()).toHaveLength(6)
  await page.selectOption('#one', 'u2')
  expect(await shown()).toEqual(['Zoe', 'Rule', 'Bo'])
  expect(await page.locator('.table-scroll > table').count()).toBe(1)
  await browser.close()
})
