import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { readGitFailure } from '@quillmere/domain/git-failure'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { commitTaskWorkspace } from '../branch/commit.ts'
import { getTaskGitInfo } from '../git/info.ts'
import { getTaskGitChangeSnapshot } from '../git/snapshot.ts'
import { taskWorktree } from '../testing/bindings.ts'
import { isAlive } from '../testing/is-alive.ts'
import {
  clone,
  commitAll,
  createOrigin,
  emptyFolder,
  emptyOrigin,
  git,
  testFolder,
} from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { changeTaskBranch } from './change-branch.ts'
import { detectWorkspaceDirectory, listRemoteWorkspaceDirectories } from './detect.ts'
import { prepareProjectRepository } from './prepare.ts'
import { setupTaskGitWorkspace } from './setup.ts'
import { timeouts, validateTaskCreateWorkspace, validateTaskGitWorkspace } from './validate.ts'

let target = ''
beforeAll(async () => {
  if (!sshMissing) target = (await startSshHost({ greeting: 'Welcome!' })).target
})

describe.each(['local', 'ssh'] as const)('the directory of a new task, %s', (kind) => {
  test.skipIf(kind === 'ssh' && sshMissing)('is told for what it is', async () => {
    const origin = createOrigin({ 'src/deep/a.txt': 'a' })
    const checkout = clone(origin)
    const worktree = join(checkout, '.worktrees', 'task')
    git(checkout, 'worktree', 'add', '-q', worktree, '-b', 'task')
    const location: WorkspaceLocation = kind === 'ssh' ? { kind, target } : { kind }
    const detect = (path: string) =>
      detectWorkspaceDirectory({ location, path, repositoryUrl: origin, projectName: 'App' })
    const existing = (path: string) => ({
      ok: true,
      path,
      setupMode: 'existing-repo',
      existingRepoPath: path,
      isMainWorktree: path === checkout,
    })
    const free = (path: string) => ({
      ok: true,
      path,
      setupMode: 'managed-clone',
      projectRoot: path,
      clonePath: join(path, 'app'),
    })

    expect(await detect(join(checkout, 'src/deep'))).toEqual(existing(checkout))
    expect(await detect(worktree)).toEqual(existing(worktree))
    const originMismatch = createOrigin()
    const other = clone(originMismatch)
    expect(await detect(other)).toEqual({ ...free(other), originMismatch })
    const empty = emptyFolder()
    expect(await detect(empty)).toEqual(free(empty))
    const gone = join(empty, 'gone')
    expect(await detect(gone)).toMatchObject({ ok: false, path: gone, error: `No such directory: ${gone}` })
    // The root user can write everywhere, and on Windows file modes do not protect a folder.
    if (userInfo().uid === 0 || process.platform === 'win32') return
    chmodSync(empty, 0o500)
    expect((await detect(empty)).error).toMatch(/permission denied/i)
  })
})

test('a worktree whose changes Git cannot tell is no clean one, and not broken', async () => {
  const { worktree, taskBinding } = taskWorktree({ 'a.bin': 'one', '.gitattributes': '*.bin filter=gone\n' })
  git(worktree, 'config', 'filter.gone.clean', 'no-such-filter')
  git(worktree, 'config', 'filter.gone.required', 'true')
  utimesSync(join(worktree, 'a.bin'), 0, 0)
  expect(await validateTaskGitWorkspace({ taskBinding })).toMatchObject({
    status: 'unknown',
    error: expect.stringContaining("clean filter 'gone' failed"),
  })
})

describe.each(['local', 'ssh'] as const)('a Git that cannot answer, %s', (kind) => {
  const loginFiles = ['login', '.profile'].map((name) => join(testFolder, name))
  afterEach(() => {
    vi.unstubAllEnvs()
    for (const file of loginFiles) rmSync(file, { force: true })
  })
  const written = (name: string, text: string) => {
    const folder = emptyFolder()
    writeFileSync(join(folder, name), text, { mode: 0o755 })
    return folder
  }
  const licence = '#!/bin/sh\necho "You have not agreed to the licence." >&2\nexit 69\n'

  test.skipIf(kind === 'ssh' && sshMissing).each([
    [
      'a typing error in its settings',
      /bad config line 1 in file/,
      () => ({ GIT_CONFIG_GLOBAL: join(written('settings', '[user\n'), 'settings') }),
    ],
    [
      'a licence to agree to',
      /You have not agreed to the licence/,
      () => ({ PATH: `${written('git', licence)}:${process.env.PATH}` }),
    ],
    ['another owner', /--add safe\.directory/, () => ({ GIT_TEST_ASSUME_DIFFERENT_OWNER: '1' })],
  ])('is told in its words, and nothing counts as lost: %s', async (_, words, environment) => {
    const origin = createOrigin()
    const checkout = clone(origin)
    const input = setupInput(origin, { existingRepoPath: checkout })
    const { taskBinding: made } = await setupTaskGitWorkspace(input)
    for (const [name, value] of Object.entries(environment()))
      if (kind === 'local') vi.stubEnv(name, value)
      else for (const file of loginFiles) writeFileSync(file, `export ${name}='${value}'\n`)
    const location: WorkspaceLocation =
      kind === 'ssh' ? { kind, target: (await startSshHost({ greeting: 'Welcome!' })).target } : { kind }
    const taskBinding = { ...made!, location }

    const told = { error: expect.stringMatching(words) }
    expect(await validateTaskGitWorkspace({ taskBinding })).toMatchObject({ status: 'unknown', ...told })
    await expect(getTaskGitInfo({ taskBinding })).rejects.toThrow(words)
    for (const answer of [
      await getTaskGitChangeSnapshot({ taskBinding }),
      await commitTaskWorkspace({ taskBinding, message: 'Work' }),
      await setupTaskGitWorkspace({ ...input, location }),
      // The folder must be refused. Otherwise the project would be cloned into the user's checkout.
      await detectWorkspaceDirectory({ location, path: checkout, repositoryUrl: origin, projectName: 'App' }),
    ])
      expect(answer).toMatchObject({ ok: false, ...told })
  })
})

test.skipIf(sshMissing)(
  'directories of an SSH host are browsed from the home folder up to the root',
  async () => {
    const folder = emptyFolder()
    mkdirSync(join(folder, 'src'))
    expect(await listRemoteWorkspaceDirectories({ target, path: folder })).toEqual({
      ok: true,
      path: folder,
      parentPath: join(folder, '..'),
      entries: [{ name: 'src', path: join(folder, 'src') }],
    })
    expect(await listRemoteWorkspaceDirectories({ target, path: '/' })).not.toHaveProperty('parentPath')
    expect(await listRemoteWorkspaceDirectories({ target: ' ' })).toEqual({
      ok: false,
      path: '~',
      entries: [],
      error: 'SSH target is required.',
    })
  },
)

test.skipIf(sshMissing).each([
  ['without Git', undefined, /^Git is required on the SSH host/],
  ['with an old Git', '2.17.1', /^Git 2\.25 or newer is needed on the SSH host\. Found git version 2\.17\.1/],
])('a host %s says so', async (_, version, message) => {
  const bin = emptyFolder()
  if (version) writeFileSync(join(bin, 'git'), `#!/bin/sh\necho git version ${version}\n`, { mode: 0o755 })
  for (const tool of ['sh', 'printf', 'test'])
    writeFileSync(join(bin, tool), `#!/bin/sh\nexec /usr/bin/${tool} "$@"\n`, { mode: 0o755 })
  const profile = join(testFolder, '.profile')
  writeFileSync(profile, `PATH='${bin}'\n`)
  const bare = await startSshHost({ path: bin })
  const answer = await detectWorkspaceDirectory({
    location: { kind: 'ssh', target: bare.target },
    repositoryUrl: '',
    projectName: '',
  })
  expect(answer.error).toMatch(message)
  rmSync(profile)
})

describe('the repository of a new project', () => {
  const request = { projectName: '#\n#', gitUserEmail: 'lin@example.com' }

  test('is left as it is when it has branches', async () => {
    const repositoryUrl = createOrigin()
    git(repositoryUrl, 'branch', 'develop', 'main')
    const branches = ['origin/develop', 'origin/main']
    const found = { ok: true, initialized: false, branch: 'origin/main', branches }
    expect(await prepareProjectRepository({ repositoryUrl, ...request })).toEqual(found)
    git(repositoryUrl, 'branch', '-m', 'main', 'feature')
    expect(await prepareProjectRepository({ repositoryUrl, ...request })).toMatchObject({
      branch: 'origin/develop',
    })
  })

  test('gets one first commit when it is empty, whoever else asks at the same time', async () => {
    const repositoryUrl = emptyOrigin()
    const answers = await Promise.all(
      [1, 2, 3].map(() => prepareProjectRepository({ repositoryUrl, ...request })),
    )
    expect(answers.map(({ ok, branch }) => [ok, branch])).toEqual(answers.map(() => [true, 'origin/main']))
    // If two callers commit within the same second, their commits are identical. Then both pushes succeed, and both
    // report that they have initialized the repository.
    expect(answers.some(({ initialized }) => initialized)).toBe(true)
    expect(git(repositoryUrl, 'log', '--format=%an|%s', 'main')).toBe('lin|Initialize repository')
    expect(git(repositoryUrl, 'show', 'main:README.md')).toContain('# Quillmere Project')
  })

  test('is refused with a reason', async () => {
    const error = async (more: object) =>
      (await prepareProjectRepository({ repositoryUrl: emptyOrigin(), ...request, ...more })).error
    expect(await error({ gitUserEmail: ' ' })).toBe(
      'A Git user email is required to initialize an empty repository.',
    )
    expect(await error({ repositoryUrl: ' ' })).toBe('repositoryUrl is required.')
    expect(await error({ repositoryUrl: '--upload-pack=x' })).toMatch(/unsupported characters/)
    const tagged = createOrigin()
    git(tagged, 'tag', 'v1', 'main')
    git(tagged, 'update-ref', '-d', 'refs/heads/main')
    expect(await error({ repositoryUrl: tagged })).toMatch(/^The repository has Git refs but no branches/)
  })
})

describe('a task that is about to be created', () => {
  test('needs a branch of its own and a source that exists', async () => {
    const origin = createOrigin()
    git(origin, 'branch', 'remote-only', 'main')
    const place = { existingRepoPath: clone(origin) }
    git(place.existingRepoPath, 'branch', 'taken')
    const check = (more: object) => validateTaskCreateWorkspace(setupInput(origin, place, more))
    expect(await check({ workingBranch: ' remote-only ' })).toMatchObject({
      ok: true,
      normalizedWorkingBranch: 'remote-only',
    })
    expect((await check({ workingBranch: 'taken' })).error).toBe(
      'Working branch taken already exists in the selected repository.',
    )
    expect((await check({ workingBranch: 'x', existingWorkingBranches: ['x'] })).error).toBe(
      'Working branch x is already used by another task.',
    )
    expect((await check({ targetBranch: 'none' })).error).toBe('Source branch none was not found in origin.')
  })

  test('needs a directory without a clone', async () => {
    const origin = createOrigin()
    const projectRoot = emptyFolder()
    const check = () => validateTaskCreateWorkspace(setupInput(origin, { projectRoot }))
    expect(await check()).toMatchObject({ ok: true })
    mkdirSync(join(projectRoot, 'app'))
    expect((await check()).error).toBe(
      'Directory already contains app. Choose a different working directory.',
    )
  })
})

describe('the worktree of a task', () => {
  let binding: TaskWorkspaceBinding
  let worktree: string
  const check = (taskBinding?: TaskWorkspaceBinding) =>
    validateTaskGitWorkspace({ taskBinding, workingBranch: binding.workingBranch })
  beforeAll(async () => {
    const origin = createOrigin()
    const result = await setupTaskGitWorkspace(setupInput(origin, { existingRepoPath: clone(origin) }))
    binding = result.taskBinding!
    worktree = binding.worktreePath!
  })

  test('is ready also on another branch and in a paused rebase', async () => {
    expect(await check(binding)).toMatchObject({ ok: true, status: 'ready' })
    git(worktree, 'checkout', '-q', '-b', 'other')
    commitAll(worktree, 'Mine', { 'a.txt': 'mine\n' })
    const { worktreePath, ...older } = binding
    const moved = await check(older)
    expect(moved.taskBinding).toMatchObject({ worktreePath, workingBranch: 'other', setupStatus: 'ready' })
    expect(moved.steps.map(({ message }) => message)).toContain(
      `Task worktree is on other; updating task branch binding from ${binding.workingBranch}.`,
    )
    git(worktree, 'checkout', '-q', binding.workingBranch)
    commitAll(worktree, 'Theirs', { 'a.txt': 'theirs\n' })
    expect(() => git(worktree, 'rebase', 'other')).toThrow()
    const paused = await check(binding)
    expect(paused).toMatchObject({ ok: true, taskBinding: { workingBranch: binding.workingBranch } })
    expect(paused.steps).toContainEqual(
      expect.objectContaining({
        level: 'error',
        status: 'conflict',
        message: expect.stringContaining('a.txt'),
      }),
    )
    git(worktree, 'rebase', '--abort')
  })

  test('goes on under another branch with all that it holds, though not amid a merge', async () => {
    const change = (workingBranch: string) => changeTaskBranch({ taskBinding: binding, workingBranch })
    const before = git(worktree, 'rev-parse', 'HEAD')
    writeFileSync(join(worktree, 'open.txt'), '')
    expect(await change('renamed')).toMatchObject({ ok: true, taskBinding: { workingBranch: 'renamed' } })
    expect(git(worktree, 'rev-parse', 'renamed', binding.workingBranch)).toBe(`${before}\n${before}`)
    expect((await change('main')).error).toContain("'main' is already")
    git(worktree, 'merge', '--no-commit', '--no-ff', 'other', '--strategy=ours')
    expect((await change(binding.workingBranch)).error).toMatch(
      /^Merge is in progress\..* Finish or abort it/,
    )
    git(worktree, 'merge', '--abort')
    expect(await change(binding.workingBranch)).toMatchObject({ ok: true })
    rmSync(join(worktree, 'open.txt'))
  })

  test('goes on from a branch that only origin has, and its own one stays', async () => {
    const colleague = clone(git(worktree, 'remote', 'get-url', 'origin'))
    git(colleague, 'checkout', '-q', '-b', 'theirs')
    const theirs = commitAll(colleague, 'Theirs', { 'theirs.txt': '' })
    git(colleague, 'push', '-q', 'origin', 'theirs')
    const mine = commitAll(worktree, 'Mine', { 'mine.txt': '' })
    const { ok, steps } = await changeTaskBranch({ taskBinding: binding, workingBranch: 'theirs' })
    expect(ok).toBe(true)
    expect(steps.map(({ message }) => message)).toContain(
      `Working branch theirs exists on origin. The task continues from there, not from ${binding.workingBranch}.`,
    )
    expect(git(worktree, 'rev-parse', 'HEAD', binding.workingBranch)).toBe(`${theirs}\n${mine}`)

    writeFileSync(join(worktree, 'theirs.txt'), 'changed')
    const { error = '' } = await changeTaskBranch({
      taskBinding: binding,
      workingBranch: binding.workingBranch,
    })
    expect(readGitFailure(error).sentence).toBe('Commit or reset your changes first: theirs.txt')
    git(worktree, 'checkout', '-q', '--force', binding.workingBranch)
  })

  test('is made anew in the clone that it belongs to', async () => {
    const origin = git(worktree, 'remote', 'get-url', 'origin')
    const second = clone(origin)
    const other = join(emptyFolder(), 'tree')
    git(second, 'worktree', 'add', '-q', '-b', 'elsewhere', other)
    const mine = commitAll(other, 'In the second clone', { 'new.txt': '' })
    const moved = (await check({ ...binding, worktreePath: other, repoPath: other })).taskBinding!
    expect(moved).toMatchObject({ workingBranch: 'elsewhere', gitStorePath: join(second, '.git') })
    rmSync(other, { recursive: true })
    const place = { existingRepoPath: dirname(moved.gitStorePath) }
    const input = setupInput(origin, place, { workingBranch: 'elsewhere', worktreePath: other })
    // The worktree's folder is missing. Only the user can know whether its disk is just disconnected, so the set-up
    // must fail.
    const { error = '' } = await setupTaskGitWorkspace(input)
    expect(error).toContain(`Branch elsewhere is checked out at ${other}, which is not there now.`)
    git(second, 'worktree', 'remove', /remove "(.+)"/.exec(error)?.[1] ?? '')
    const repaired = (await setupTaskGitWorkspace(input)).taskBinding!
    expect(git(repaired.worktreePath!, 'rev-parse', 'HEAD')).toBe(mine)
  })

  test.skipIf(process.platform === 'win32')(
    'is usable however long Git takes to see what has changed, and that Git ends',
    async () => {
      const pid = join(emptyFolder(), 'pid')
      git(worktree, 'checkout', '-q', '--detach')
      const attributes = join(binding.gitStorePath, 'info/attributes')
      writeFileSync(attributes, 'a.txt filter=slow\n')
      git(worktree, 'config', 'filter.slow.clean', `echo $$ >> '${pid}'; exec sleep 60`)
      utimesSync(join(worktree, 'a.txt'), 1, 1)
      timeouts.statusMs = 1000
      onTestFinished(() => {
        rmSync(attributes)
        git(worktree, 'checkout', '-q', binding.workingBranch)
      })
      expect(await check(binding)).toMatchObject({ ok: true })
      expect(readFileSync(pid, 'utf8').trim().split('\n').filter(isAlive)).toEqual([])
    },
  )

  test('goes on under its branch when it stands on none, unless nobody knows which', async () => {
    git(worktree, 'checkout', '-q', '--detach')
    const { workingBranch } = binding
    expect(await check(binding)).toMatchObject({ ok: true, taskBinding: { workingBranch } })
    // An empty `workingBranch` means that the user has just chosen this folder for the task.
    expect((await check({ ...binding, workingBranch: '' })).error).toBe(
      'Task worktree is on detached HEAD, expected a named task branch.',
    )

    // A new branch starts from the task's own branch, not from the base branch that is checked out here.
    git(worktree, 'checkout', '-q', 'origin/main')
    writeFileSync(join(worktree, 'open.txt'), '')
    const moved = await changeTaskBranch({ taskBinding: binding, workingBranch: 'next' })
    expect(moved).toMatchObject({ ok: true, taskBinding: { workingBranch: 'next' } })
    expect(git(worktree, 'rev-parse', 'next')).toBe(git(worktree, 'rev-parse', workingBranch))
    expect(git(worktree, 'status', '--porcelain', '--', '.', ':!.quillmere')).toBe('?? open.txt')
    rmSync(join(worktree, 'open.txt'))
    git(worktree, 'checkout', '-q', workingBranch)
  })

  test.skipIf(process.platform === 'win32')('is on its branch also for Git 2.18', async () => {
    const folder = emptyFolder()
    const script = `#!/bin/sh
PATH='${process.env.PATH}'
case "$*" in *--show-current*) echo 'unknown option' >&2; exit 129 ;; esac
exec git "$@"`
    writeFileSync(join(folder, 'git'), script, { mode: 0o755 })
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    onTestFinished(() => {
      vi.unstubAllEnvs()
    })
    const { workingBranch } = binding
    const chosen = await check({ ...binding, workingBranch: '' })
    expect(chosen).toMatchObject({ ok: true, taskBinding: { workingBranch } })
    expect(await changeTaskBranch({ taskBinding: binding, workingBranch })).toMatchObject({ ok: true })
  })

  test('is broken when it lost its .git file or is gone', async () => {
    const error = async (taskBinding?: TaskWorkspaceBinding) => {
      const { ok, status, error } = await check(taskBinding)
      expect([ok, status]).toEqual([false, 'broken'])
      return error
    }
    expect(await error()).toBe('Workspace is not configured.')
    renameSync(join(worktree, '.git'), join(worktree, 'git'))
    expect(await error(binding)).toBe('Task worktree does not exist.')
    rmSync(worktree, { recursive: true })
    expect(await error(binding)).toBe('Task worktree does not exist.')
    const checkout = clone(createOrigin())
    expect(await error({ ...binding, worktreePath: checkout })).toContain(`${checkout} is your own checkout.`)
    const folder = emptyFolder()
    expect(await error({ ...binding, worktreePath: folder })).toBe(
      'Selected directory is not a git working repository.',
    )
  })
})
