// Git operations on a task's branch in the built application, with the page's own bridge and real Git. Some are
// interrupted by killing the application.
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { heldFiles, holdCheckouts } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

let app: Driven
let checkout: string
let worktree: string
let taskBinding: TaskWorkspaceBinding

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', args, {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
    env: { ...process.env, HOME: app.home },
  }).trimEnd()

function commit(folder: string, message: string, name = message) {
  writeFileSync(join(folder, name), `${message}\n`)
  git(folder, 'add', '-A')
  git(folder, 'commit', '-q', '-m', message)
}

beforeAll(async () => {
  await build()
  app = await openApplication()
  const origin = join(app.home, 'app.git')
  checkout = join(app.home, 'checkout')
  git(app.home, 'init', '-q', '--bare', '-b', 'main', origin)
  git(app.home, 'clone', '-q', origin, checkout)
  git(checkout, 'checkout', '-q', '-B', 'main')
  commit(checkout, 'First')
  git(checkout, 'push', '-q', 'origin', 'main')
  worktree = join(checkout, '.worktrees', 'task')
  mkdirSync(join(checkout, '.worktrees'))
  git(checkout, 'worktree', 'add', '-q', '-b', 'task', worktree)
  taskBinding = { taskId: 'task', worktreePath: worktree, workingBranch: 'task' } as TaskWorkspaceBinding
})
afterAll(() => app?.close())

type Workspace = DesktopBridge['workspace']
type Question = 'getGitInfo' | 'commitTask' | 'syncMergeTask' | 'abortGitOperation'

/** Calls an operation of the main process for the task, as the page does. */
const ask = <Name extends Question>(name: Name, more: object = {}) =>
  app.page.evaluate(([name, input]) => quillmere.workspace[name as 'getGitInfo'](input), [
    name,
    { taskBinding, targetBranch: 'origin/main', targetRemoteBranch: 'origin/main', ...more },
  ] as [string, object]) as unknown as ReturnType<Workspace[Name]>

test('changes are seen, committed and pushed', async () => {
  writeFileSync(join(worktree, '新 file.txt'), 'one\n')
  expect((await ask('getGitInfo')).changedFiles).toEqual([
    { path: '新 file.txt', status: 'added', additions: 1, deletions: 0 },
  ])
  expect(await ask('commitTask', { message: 'Add a file' })).toMatchObject({
    ok: true,
    commitHash: git(worktree, 'rev-parse', '--short', 'HEAD'),
  })
  expect(await ask('syncMergeTask', { push: true })).toMatchObject({
    ok: true,
    pushed: true,
    commits: { pushed: [{ subject: 'Add a file' }] },
  })
  expect(await ask('getGitInfo')).toMatchObject({
    ahead: 0,
    behind: 0,
    changedFiles: [],
    workingBranch: 'task',
  })
  await expect(ask('syncMergeTask', { targetRemoteBranch: 'origin/HEAD' })).rejects.toThrow(
    'Choose a target branch under origin.',
  )
})

test('a rebase goes on to its end when the application dies', async () => {
  for (const name of ['Mine', 'held.txt', 'Mine, too']) commit(worktree, name)
  git(checkout, 'pull', '-q')
  commit(checkout, 'Theirs')
  git(checkout, 'push', '-q', 'origin', 'main')

  writeFileSync(join(checkout, '.git', 'info', 'attributes'), heldFiles['.gitattributes'])
  const hold = holdCheckouts()
  const isHeld = hold.next()
  ask('syncMergeTask').catch(() => {})
  await isHeld
  await app.kill('main')
  hold.release()
  while (spawnSync('pgrep', ['-f', worktree]).status === 0) await pause(20)
  await app.restart()

  expect(git(worktree, 'status', '--porcelain')).toBe('')
  const info = await ask('getGitInfo')
  expect(info).toMatchObject({ workingBranch: 'task', ahead: 3, behind: 0 })
  expect(info.operationState).toBeUndefined()
})
