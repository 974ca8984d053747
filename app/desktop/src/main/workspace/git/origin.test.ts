import { cpSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { forcePushTaskWorkspace } from '../branch/force-push.ts'
import { syncMergeTaskWorkspace } from '../branch/sync.ts'
import { detectWorkspaceDirectory } from '../setup/detect.ts'
import { taskWorktree } from '../testing/bindings.ts'
import { commitAll, emptyFolder, git } from '../testing/repositories.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { getTaskGitInfo } from './info.ts'
import { settleOrigin } from './origin.ts'

let target = ''
beforeAll(async () => {
  if (!sshMissing) target = (await startSshHost()).target
})
afterEach(() => vi.unstubAllEnvs())

/** Creates a project whose repository has moved to another address, and a worktree with a commit to push. */
function movedProject(location: WorkspaceLocation = { kind: 'local' }) {
  const { origin, checkout, worktree, taskBinding: binding } = taskWorktree()
  const moved = join(emptyFolder(), 'moved.git')
  cpSync(origin, moved, { recursive: true })
  commitAll(worktree, 'Mine', { mine: '' })
  const taskBinding = { ...binding, location }
  return {
    origin,
    moved,
    checkout,
    worktree,
    taskBinding,
    seen: async (repositoryUrl: string) =>
      (await getTaskGitInfo({ taskBinding, repositoryUrl, targetBranch: 'origin/main' })).originMismatch,
    push: (repositoryUrl: string) =>
      syncMergeTaskWorkspace({ taskBinding, repositoryUrl, targetRemoteBranch: 'origin/task', push: true }),
    settle: (repositoryUrl: string, stays: boolean) =>
      settleOrigin({ location, path: worktree, repositoryUrl, stays }),
  }
}
const branches = (repository: string) => git(repository, 'branch', '--format=%(refname:short)')

describe.each(['local', 'ssh'] as const)('a checkout of a project that has moved, %s', (kind) => {
  const location = (): WorkspaceLocation => (kind === 'ssh' ? { kind, target } : { kind })

  test.skipIf(kind === 'ssh' && sshMissing)('pushes only where its user has said', async () => {
    const { origin, moved, checkout, worktree, taskBinding, seen, push, settle } = movedProject(location())
    expect([await seen(origin.replace(/[.]git$/, '/')), await seen(moved)]).toEqual([undefined, origin])
    const request = { taskBinding, repositoryUrl: moved, targetRemoteBranch: 'origin/main' }
    for (const refused of [await push(moved), await forcePushTaskWorkspace(request)])
      expect(refused).toMatchObject({ ok: false, error: expect.stringContaining(`pushed to ${origin}`) })
    expect(await syncMergeTaskWorkspace(request)).toMatchObject({ ok: true, rebased: true })
    const detect = () =>
      detectWorkspaceDirectory({
        location: location(),
        path: checkout,
        repositoryUrl: moved,
        projectName: 'App',
      })
    expect(await detect()).toMatchObject({ setupMode: 'managed-clone', originMismatch: origin })

    // The user keeps the old origin, as they would for a fork.
    expect(await settle(moved, true)).toEqual({ ok: true })
    expect([await seen(moved), (await detect()).setupMode]).toEqual([undefined, 'existing-repo'])
    expect(await push(moved)).toMatchObject({ ok: true, pushed: true })
    expect([branches(origin), branches(moved)]).toEqual(['main\ntask', 'main'])

    // After each further move, the user is asked again, even if the repository returns to an earlier address.
    const again = `${moved}/../again.git`
    cpSync(moved, again, { recursive: true })
    expect(await seen(again)).toBe(origin)
    expect(await settle(again, false)).toEqual({ ok: true })
    expect([await seen(again), git(checkout, 'remote', 'get-url', 'origin')]).toEqual([undefined, again])
    expect(git(worktree, 'branch', '-r')).not.toContain('task')
    expect(await push(again)).toMatchObject({ ok: true, createdTargetBranch: true })
    expect(await seen(moved)).toBe(again)
  })
})

test('what is pushed goes along to the new address, unless it went to a fork', async () => {
  const { origin, moved, checkout, push, settle } = movedProject()
  const fork = join(emptyFolder(), 'fork.git')
  cpSync(origin, fork, { recursive: true })
  const pushedTo = () => git(checkout, 'config', 'remote.origin.pushurl')
  git(checkout, 'config', 'remote.origin.pushurl', `file://${origin}`)
  expect(await settle('/no/such.git', false)).toMatchObject({ ok: false })
  expect(pushedTo()).toBe(`file://${origin}`)
  expect(await settle(moved, false)).toEqual({ ok: true })
  expect(await push(moved)).toMatchObject({ ok: true, pushed: true })
  expect([branches(origin), branches(moved)]).toEqual(['main', 'main\ntask'])

  git(checkout, 'config', 'remote.origin.pushurl', fork)
  expect(await settle(origin, false)).toEqual({ ok: true })
  expect(pushedTo()).toBe(fork)
})

test('an address that cannot be reached leaves the old one', async () => {
  const { origin, checkout, settle } = movedProject()
  expect(await settle('/no/such.git', false)).toMatchObject({
    ok: false,
    error: expect.stringContaining('/no/such.git'),
  })
  expect(git(checkout, 'remote', 'get-url', 'origin')).toBe(origin)
})

test.each([
  { way: 'an account', host: 'git.example.com', own: () => 'https://me:key@git.example.com/' },
  { way: 'a name of SSH', host: '127.0.0.1', own: () => `${target}:` },
])("the new address is reached in the user's own way: $way", async ({ way, host, own }) => {
  if (way === 'a name of SSH' && sshMissing) return
  const { origin, moved, checkout, seen, settle } = movedProject()
  git(checkout, 'config', `url.${origin}.insteadOf`, `${own()}old/app.git`)
  git(checkout, 'config', `url.${moved}.insteadOf`, `${own()}Platform/app`)
  git(checkout, 'remote', 'set-url', 'origin', `${own()}old/app.git`)
  expect(await seen(origin)).toBeUndefined()

  // The result is cached, so a second check does not run Git.
  const trace = join(emptyFolder(), 'trace')
  vi.stubEnv('GIT_TRACE', trace)
  expect(await seen(origin)).toBeUndefined()
  expect(readFileSync(trace, 'utf8')).not.toMatch(/git (config|remote|ls-remote) /)

  expect(await settle(`https://${host}/Platform/app`, false)).toEqual({ ok: true })
  expect(git(checkout, 'config', 'remote.origin.url')).toBe(`${own()}Platform/app`)
})
