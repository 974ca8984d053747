import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type {
  SetupStep,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
} from '@quillmere/domain/workspace-records'
import { describe, expect, test } from 'vitest'
import { dailyLogPath } from '../../shell/log.ts'
import { commitTaskWorkspace } from '../branch/commit.ts'
import { inJobContext } from '../git/steps.ts'
import { pathForGit } from '../location.ts'
import {
  clone,
  commitAll,
  createOrigin,
  emptyFolder,
  emptyOrigin,
  git,
  writeFiles,
} from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { setupTaskGitWorkspace } from './setup.ts'

const messages = (result: WorkspaceSetupResult) => result.steps.map(({ message }) => message)

/** Sets up a task. Expects a worktree that has all files, no changes, and the task's branch checked out. */
async function setUp(input: WorkspaceSetupInput, onStep: (message: string) => void = () => {}) {
  const result = await inJobContext({ onStep: ({ message }) => onStep(message) }, () =>
    setupTaskGitWorkspace(input),
  )
  expect(result.error).toBeUndefined()
  const binding = result.taskBinding!
  const worktree = binding.worktreePath!
  expect(git(worktree, 'branch', '--show-current')).toBe(binding.workingBranch)
  expect(git(worktree, 'status', '--porcelain', '--', '.', ':!.quillmere')).toBe('')
  return { result, binding, worktree, steps: messages(result) }
}

describe('a checkout of the user', () => {
  test('keeps its branch and its changes while tasks get worktrees beside each other', async () => {
    const origin = createOrigin()
    const checkout = clone(origin)
    git(checkout, 'checkout', '-q', '-b', 'mine')
    writeFiles(checkout, { 'a.txt': 'changed\n', 'new.txt': 'new\n', 'src/x.txt': '' })
    const before = git(checkout, 'status', '--porcelain')

    const input = setupInput(origin, { existingRepoPath: join(checkout, 'src') })
    const { result, binding, worktree, steps } = await setUp(input)
    expect(
      steps.filter((step) => !/origin|\[|->/.test(step) || ['Fetching origin...', checkout].includes(step)),
    ).toEqual([
      'Checking local Git installation...',
      'Validating existing git repository...',
      'Using existing git repository.',
      checkout,
      'Fetching origin...',
      `Creating isolated worktree for ${input.workingBranch}...`,
      'Configuring git user as Lin <lin@example.com>...',
      'Git user identity configured for this worktree.',
      'Ensuring project wiki...',
      'Project wiki initialized.',
      'Workspace ready.',
    ])
    expect(binding).toMatchObject({
      taskId: input.taskId,
      setupMode: 'git-worktree',
      location: { kind: 'local' },
      repoPath: worktree,
      worktreePath: join(checkout, '.worktrees', input.taskId),
      baseBranch: 'main',
      gitStorePath: join(checkout, '.git'),
      setupStatus: 'ready',
      codexStatus: 'idle',
      permissionMode: 'full-access',
    })
    expect(binding.updatedAt < result.steps.at(-1)!.at).toBe(true)

    // To repair a task, the page sets it up again. Spaces around the branch name are ignored.
    const again = await setUp({ ...input, workingBranch: ` ${input.workingBranch} ` })
    expect(again.binding.workingBranch).toBe(input.workingBranch)

    // The user chooses the worktree of another task as the checkout. The new worktree is still created in the main
    // checkout.
    const second = await setUp(setupInput(origin, { existingRepoPath: worktree }, { taskType: 'test' }))
    expect(second.worktree).toBe(join(checkout, '.worktrees', second.binding.taskId))
    expect(second.steps).toContain('Skipping project wiki initialization for Test task.')
    expect(existsSync(join(second.worktree, '.quillmere'))).toBe(false)

    expect(git(checkout, 'branch', '--show-current')).toBe('mine')
    expect(git(checkout, 'status', '--porcelain')).toBe(before)
    expect(git(worktree, 'config', 'user.email')).toBe('lin@example.com')
    expect(git(checkout, 'config', 'user.email')).toBe('test@example.com')
  })

  test('is refused when it belongs to another project, has no origin or is none', async () => {
    const origin = createOrigin()
    const failure = async (path: string) =>
      (await setupTaskGitWorkspace(setupInput(origin, { existingRepoPath: path }))).error
    const other = clone(createOrigin())
    expect(await failure(other)).toBe(
      `Selected repository origin does not match this project: ${git(other, 'remote', 'get-url', 'origin')}`,
    )
    git(other, 'remote', 'remove', 'origin')
    expect(await failure(other)).toBe('Selected repository does not have an origin remote.')
    expect(await failure(emptyFolder())).toBe('Selected directory is not a git working repository.')
    expect(await failure(join(origin, 'refs'))).toMatch(/^Selected directory is a bare git object store/)
  })

  test('lends its branch to one worktree only', async () => {
    const origin = createOrigin()
    const checkout = clone(origin)
    const result = await setupTaskGitWorkspace(
      setupInput(origin, { existingRepoPath: checkout }, { workingBranch: 'main' }),
    )
    expect(result).toMatchObject({ ok: false, steps: expect.any(Array) })
    expect(result.error).toBe(
      `Branch main is already checked out at ${checkout}. Edit this task and choose a unique working branch, then retry setup.`,
    )
    expect(messages(result).at(-1)).toBe(result.error)

    // This task has worked directly in the user's checkout so far. Its repair must fail: a worktree on another branch
    // would lack its commits.
    const repair = setupInput(
      origin,
      { existingRepoPath: checkout },
      { workingBranch: 'main', worktreePath: checkout },
    )
    expect((await setupTaskGitWorkspace(repair)).error).toBe(
      `Branch main is checked out in your own checkout at ${checkout}. Switch that to another branch, then repair this task.`,
    )
    git(checkout, 'checkout', '-q', '-b', 'mine')
    await setUp(repair)
  })

  test('may be a sparse one, whose tasks are committed all the same', async () => {
    const page = { '.quillmere/wiki/discuss/index.html': 'ours\n' }
    const origin = createOrigin({ 'in/a.txt': 'a\n', 'out/b.txt': 'b\n', ...page })
    const checkout = clone(origin)
    git(checkout, 'sparse-checkout', 'set', 'in')
    const { binding, worktree } = await setUp(setupInput(origin, { existingRepoPath: checkout }))
    expect(existsSync(join(worktree, 'out'))).toBe(false)
    writeFiles(worktree, { 'out/new.txt': 'new\n' })
    const { error } = await commitTaskWorkspace({ taskBinding: binding, message: 'Work' })
    expect(error).toBeUndefined()
    const changed = git(worktree, 'diff', '--name-status', 'origin/main', 'HEAD').split('\n')
    expect(changed).toContain('A\tout/new.txt')
    expect(changed.filter((line) => !line.startsWith('A'))).toEqual([])
    expect(git(checkout, 'sparse-checkout', 'list')).toBe('in')
  })
})

describe('a broken task worktree comes back', () => {
  async function withTask() {
    const origin = createOrigin()
    const checkout = clone(origin)
    const input = setupInput(origin, { existingRepoPath: checkout })
    const { worktree } = await setUp(input)
    const commit = commitAll(worktree, 'Work', { 'work.txt': 'done\n' })
    return { origin, checkout, input, worktree, commit }
  }

  test('with its commits after its folder was deleted, whatever else is registered', async () => {
    const { origin, checkout, input, worktree, commit } = await withTask()
    const other = await setUp(setupInput(origin, { existingRepoPath: checkout }))
    rmSync(other.worktree, { recursive: true })
    rmSync(worktree, { recursive: true })
    await setUp(input)
    expect(git(worktree, 'rev-parse', 'HEAD')).toBe(commit)
    expect(git(checkout, 'worktree', 'list')).toContain(pathForGit(other.binding.location!, other.worktree))
    // If the folder of a task was deleted, another task can check out its branch.
    await setUp({ ...input, taskId: 'again', workingBranch: other.binding.workingBranch })
  })

  test('on a branch that Git lists in other capitals, where the file system ignores them', async () => {
    const origin = createOrigin()
    const checkout = clone(origin)
    git(checkout, 'branch', 'Feature/one')
    const input = setupInput(origin, { existingRepoPath: checkout }, { workingBranch: 'feature/two' })
    const { worktree } = await setUp(input)
    const commit = commitAll(worktree, 'Work', { 'work.txt': '' })
    rmSync(worktree, { recursive: true })
    git(checkout, 'worktree', 'prune')
    await setUp(input)
    expect(git(worktree, 'rev-parse', 'HEAD')).toBe(commit)
  })

  test('with what was pushed of it, on another machine', async () => {
    const { origin, input, worktree, commit } = await withTask()
    git(worktree, 'push', '-q', 'origin', 'HEAD')
    const elsewhere = await setUp({ ...input, existingRepoPath: clone(origin) })
    expect(git(elsewhere.worktree, 'rev-parse', 'HEAD')).toBe(commit)
    expect(elsewhere.binding.baseBranch).toBe('main')
    const ofOneBranch = clone(`file://${origin}`, '--single-branch')
    const place = { repositoryUrl: `file://${origin}`, existingRepoPath: ofOneBranch }
    const third = await setUp({ ...input, ...place })
    expect(git(third.worktree, 'rev-parse', 'HEAD')).toBe(commit)
  })

  test('never anew beside what may have been pushed of it, though a new task needs no origin', async () => {
    const { origin, input, checkout, worktree, commit } = await withTask()
    const elsewhere = clone(origin)
    git(worktree, 'push', '-q', 'origin', 'HEAD')
    renameSync(origin, `${origin}.away`)
    const repair = { ...input, existingRepoPath: elsewhere }
    expect((await setupTaskGitWorkspace(repair)).error).toContain('does not appear to be a git repository')
    expect(git(elsewhere, 'branch', '--format=%(refname:short)')).toBe('main')
    await setUp(setupInput(origin, { existingRepoPath: checkout }, { isNew: true }))
    renameSync(`${origin}.away`, origin)
    expect(git((await setUp(repair)).worktree, 'rev-parse', 'HEAD')).toBe(commit)
  })

  test('with its changes after it lost its .git file or the checkout was moved', async () => {
    const { checkout, input, worktree, commit } = await withTask()
    rmSync(join(worktree, '.git'))
    writeFiles(worktree, { 'open.txt': 'open\n' })
    const again = await setupTaskGitWorkspace(input)
    expect(messages(again)).toContain('Task worktree already exists.')
    expect(git(worktree, 'status', '--porcelain')).toBe('?? open.txt')

    const moved = join(emptyFolder(), 'moved')
    renameSync(checkout, moved)
    const { taskBinding } = await setupTaskGitWorkspace({ ...input, existingRepoPath: moved })
    expect(taskBinding!.worktreePath).toBe(join(moved, '.worktrees', input.taskId))
    expect(git(taskBinding!.worktreePath!, 'rev-parse', 'HEAD')).toBe(commit)
    expect(git(taskBinding!.worktreePath!, 'status', '--porcelain')).toBe('?? open.txt')
  })

  test('and a plain folder in its place is kept beside it', async () => {
    const origin = createOrigin()
    const checkout = clone(origin)
    const input = setupInput(origin, { existingRepoPath: checkout }, { taskId: 'plain' })
    writeFiles(join(checkout, '.worktrees', 'plain'), { 'precious.txt': 'mine\n' })
    writeFiles(checkout, { 'a.txt': 'changed\n' })
    await setUp(input)
    const kept = readdirSync(join(checkout, '.worktrees')).find((name) => name.startsWith('plain.stale-'))!
    expect(readFileSync(join(checkout, '.worktrees', kept, 'precious.txt'), 'utf8')).toBe('mine\n')
    expect(git(checkout, 'branch', '--show-current')).toBe('main')
    expect(git(checkout, 'status', '--porcelain')).toBe(' M a.txt')
  })

  test('with the commits that were made on a detached HEAD', async () => {
    const { input, worktree, commit } = await withTask()
    git(worktree, 'checkout', '-q', '--detach')
    const ahead = commitAll(worktree, 'Ahead', { 'ahead.txt': '' })
    await setUp(input)
    expect(git(worktree, 'rev-parse', 'HEAD', 'HEAD~')).toBe(`${ahead}\n${commit}`)

    git(worktree, 'checkout', '-q', '--detach', 'origin/main')
    const aside = commitAll(worktree, 'Aside', { 'aside.txt': '' })
    const { steps } = await setUp(input)
    expect(git(worktree, 'rev-parse', 'HEAD')).toBe(ahead)
    const [, ref = ''] = /^Kept the commits of the detached HEAD at (\S+)\.$/m.exec(steps.join('\n')) ?? []
    expect(git(worktree, 'rev-parse', ref)).toBe(aside)
  })

  test('but a paused rebase in it is left alone', async () => {
    const { input, worktree } = await withTask()
    git(worktree, 'checkout', '-q', '-b', 'side', 'HEAD~')
    commitAll(worktree, 'Side', { 'work.txt': 'other\n' })
    git(worktree, 'checkout', '-q', input.workingBranch)
    expect(() => git(worktree, 'rebase', 'side')).toThrow()
    const result = await setupTaskGitWorkspace(input)
    expect(messages(result)).toContain('Rebase is paused with conflicts: work.txt.')
    expect(result.taskBinding!.workingBranch).toBe(input.workingBranch)
    git(worktree, 'rebase', '--abort')
    expect(git(worktree, 'branch', '--show-current')).toBe(input.workingBranch)
  })
})

describe('the base of a new branch', () => {
  test('is the wish, else the default of origin', async () => {
    const origin = createOrigin()
    git(origin, 'branch', 'develop', 'main')
    git(origin, 'branch', '-m', 'main', 'master')
    git(origin, 'symbolic-ref', 'HEAD', 'refs/heads/develop')
    const place = { existingRepoPath: clone(origin) }
    const wished = await setUp(setupInput(origin, place, { targetBranch: 'origin/master' }))
    expect(wished.binding.baseBranch).toBe('origin/master')
    const other = await setUp(setupInput(origin, place))
    expect(other.binding.baseBranch).toBe('develop')
    expect(other.steps).toContain('Base branch main was not found. Using develop instead.')
  })

  test("is the user's own branch when origin has renamed it, and a step says so", async () => {
    const origin = createOrigin()
    const checkout = clone(origin)
    git(origin, 'branch', '-m', 'main', 'trunk')
    const { steps } = await setUp(setupInput(origin, { existingRepoPath: checkout }))
    expect(steps).toContain(
      'Origin has no branch main. The task starts from your local one, which may be out of date.',
    )
  })

  test('is found on origin by a shallow checkout of one branch', async () => {
    const origin = createOrigin()
    git(origin, 'branch', 'develop', 'main')
    const place = { existingRepoPath: clone(`file://${origin}`, '--depth', '1', '--single-branch') }
    const { binding, steps } = await setUp(setupInput(`file://${origin}`, place, { targetBranch: 'develop' }))
    expect(binding.baseBranch).toBe('develop')
    expect(steps.join()).not.toContain('was not found')
  })

  test('is made for an empty repository, of the README alone', async () => {
    const origin = emptyOrigin()
    const checkout = clone(origin)
    writeFiles(checkout, { 'secret.txt': 'mine\n' })
    git(checkout, 'add', 'secret.txt')
    git(checkout, 'config', 'i18n.commitEncoding', 'gbk')
    const input = setupInput(origin, { existingRepoPath: checkout }, { targetBranch: 'origin/main' })
    const { binding } = await setUp(input)
    expect(binding.baseBranch).toBe('origin/main')
    expect(git(origin, 'for-each-ref', '--format=%(refname)')).toBe('refs/heads/main')
    expect(git(origin, 'log', '--format=%s %ae%e', '--name-only', 'main')).toBe(
      'Initialize repository lin@example.com\n\nREADME.md',
    )
    expect(git(origin, 'show', 'main:README.md')).toBe('# Web App\n\nInitialized by Quillmere.')
    expect(git(checkout, 'status', '--porcelain')).toBe('A  secret.txt')
  })

  test('is never made for a remote that has branches, nor when nobody can tell', async () => {
    const origin = createOrigin()
    const head = git(origin, 'rev-parse', 'main')
    const half = emptyFolder()
    git(half, 'init', '-q')
    git(half, 'remote', 'add', 'origin', origin)
    git(half, 'config', 'remote.origin.fetch', '+refs/heads/none:refs/remotes/origin/none')
    const place = { existingRepoPath: half }
    const { binding } = await setUp(setupInput(origin, place, { targetBranch: 'wish' }))
    expect(binding.baseBranch).toBe('main')
    expect(git(origin, 'rev-parse', 'main')).toBe(head)

    const lost = emptyFolder()
    git(lost, 'init', '-q')
    git(lost, 'remote', 'add', 'origin', '/no/such.git')
    const result = await setupTaskGitWorkspace(setupInput('/no/such.git', { existingRepoPath: lost }))
    expect(result.error).toMatch(/does not appear to be a git repository/)
    expect(() => git(lost, 'rev-parse', 'HEAD')).toThrow()
  })
})

describe('a managed clone', () => {
  test('serves two set-ups at once, and goes on when one of them is cancelled', async () => {
    const origin = createOrigin()
    const projectRoot = join(emptyFolder(), 'new', 'root')
    const inputs = [1, 2, 3].map(() => setupInput(origin, { projectRoot }))
    const cancel = new AbortController()
    const others: Promise<WorkspaceSetupResult>[] = []
    const first = await setUp(inputs[0]!, (message) => {
      if (!message.startsWith('Cloning repository')) return
      const cancelWhenWaiting = ({ message }: SetupStep) => {
        if (message === 'Waiting for another set-up of this repository...') cancel.abort()
      }
      others.push(
        inJobContext({ signal: cancel.signal, onStep: cancelWhenWaiting }, () =>
          setupTaskGitWorkspace(inputs[1]!),
        ),
        inJobContext({}, () => setupTaskGitWorkspace(inputs[2]!)),
      )
    })
    const [second, third] = await Promise.all(others)
    expect(first.worktree).toBe(join(projectRoot, 'app', '.worktrees', inputs[0]!.taskId))
    expect(second).toMatchObject({ ok: false, error: 'Workspace setup cancelled.' })
    expect(second!.steps.at(-1)).toMatchObject({ level: 'info', status: 'cancelled' })
    expect(third!.ok).toBe(true)
    expect(messages(third!)).toContain('Managed repository already exists. Reusing it.')
    expect(readdirSync(projectRoot)).toEqual(['app'])
  })

  test('has the remote origin whatever the user calls theirs, and is no folder of another checkout', async () => {
    const origin = createOrigin()
    git('/', 'config', '--global', 'clone.defaultRemoteName', 'upstream')
    await setUp(setupInput(origin, { projectRoot: emptyFolder() }))
    git('/', 'config', '--global', '--unset', 'clone.defaultRemoteName')

    const projectRoot = clone(origin)
    mkdirSync(join(projectRoot, 'app'))
    const result = await setupTaskGitWorkspace(setupInput(origin, { projectRoot }))
    expect(result.error).toBe('Selected directory is not a git working repository.')
  })
})

test('what others wrote into the request runs nothing and leads nowhere else', async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  const proof = join(emptyFolder(), 'proof')
  const url = await setupTaskGitWorkspace(
    setupInput(`--upload-pack=touch ${proof};`, { projectRoot: emptyFolder() }),
  )
  expect(url.error).toBe('Repository URL contains unsupported characters.')
  const target = await setupTaskGitWorkspace({
    ...setupInput(origin, { existingRepoPath: checkout }),
    location: { kind: 'ssh', target: `-oProxyCommand=touch ${proof}` },
  })
  expect(target.error).toBe('SSH target contains unsupported characters.')
  expect(existsSync(proof)).toBe(false)

  const up = await setUp(setupInput(origin, { existingRepoPath: checkout }, { taskId: '..' }))
  expect(up.worktree).toBe(join(checkout, '.worktrees', 'item'))
  const root = emptyFolder()
  const parent = join(emptyFolder(), 'app')
  git('/', 'clone', '-q', '--bare', origin, join(parent, 'x.git'))
  const clonedAs = await setupTaskGitWorkspace(setupInput(`${parent}/x.git/..`, { projectRoot: root }))
  expect(clonedAs.ok).toBe(false)
  expect(readdirSync(root)).toEqual([])
})

test('a password in the URL stays between the request and Git', async () => {
  const url = 'http://me:my-pass-word@127.0.0.1:1/app.git'
  const checkout = clone(createOrigin())
  git(checkout, 'remote', 'set-url', 'origin', url)
  const results = [
    await setupTaskGitWorkspace(setupInput(url, { projectRoot: emptyFolder() })),
    await setupTaskGitWorkspace(setupInput(url, { existingRepoPath: checkout }, { isNew: true })),
    await setupTaskGitWorkspace(setupInput('http://other/app', { existingRepoPath: checkout })),
  ]
  expect(results.map(({ ok }) => ok)).toEqual([false, true, false])
  expect(results[2]!.error).toContain('http://127.0.0.1:1/app.git')
  expect(JSON.stringify(results)).not.toContain('my-pass-word')
  expect(readFileSync(dailyLogPath('quillmere'), 'utf8')).not.toContain('my-pass-word')
})

test.skipIf(sshMissing)('a task on an SSH host is set up and repaired there', async () => {
  const { target } = await startSshHost({ greeting: 'Welcome!' })
  const origin = createOrigin()
  const projectRoot = emptyFolder()
  const mark = `.app.cloning-${hostname()}`
  const kept = [`${mark}-2@1`, `${mark}@running`]
  for (const name of [...kept, `${mark}@lost`]) writeFiles(projectRoot, { [`${name}/a.txt`]: '' })
  const running = spawn('tail', ['-f', join(projectRoot, `${mark}@running/a.txt`)])
  const input = setupInput(origin, { projectRoot }, { location: { kind: 'ssh', target } })
  const { binding, worktree, steps } = await setUp(input)
  running.kill()
  expect(readdirSync(projectRoot).toSorted()).toEqual([...kept, 'app'])
  expect(steps.slice(0, 3)).toEqual([
    `Testing passwordless SSH for ${target}...`,
    'Passwordless SSH is available.',
    'Checking remote Git installation...',
  ])
  const { proxyPath } = binding.location as { proxyPath: string }
  expect(readFileSync(join(proxyPath, 'README.md'), 'utf8')).toContain(`SSH target: ${target}`)
  expect(git(worktree, 'config', 'user.name')).toBe('Lin')

  rmSync(join(worktree, '.git'))
  writeFiles(worktree, { 'open.txt': 'open\n' })
  const again = await setupTaskGitWorkspace(input)
  expect(messages(again)).toContain('Task worktree already exists.')
  expect(git(worktree, 'status', '--porcelain', 'open.txt')).toBe('?? open.txt')
})
