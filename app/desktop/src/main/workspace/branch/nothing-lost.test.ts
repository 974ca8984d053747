import { appendFileSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readGitFailure } from '@quillmere/domain/git-failure'
import type { GitOperationResult, RemoteBranchList } from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import { changeTaskBranch } from '../setup/change-branch.ts'
import { bindingOf, taskWorktree } from '../testing/bindings.ts'
import { everything, files, lostSince, type Repository } from '../testing/everything.ts'
import { clone, commitAll, createOrigin, emptyFolder, git, writeFiles } from '../testing/repositories.ts'
import { abortGitOperation } from './abort.ts'
import { commitTaskWorkspace } from './commit.ts'
import { forcePushTaskWorkspace } from './force-push.ts'
import { fetchTaskRemoteBranches } from './remote-branches.ts'
import { replaceTaskBranchFromRemote } from './replace.ts'
import { resetTaskChanges } from './reset.ts'
import { syncMergeTaskWorkspace } from './sync.ts'

appendFileSync(process.env.GIT_CONFIG_GLOBAL!, '[protocol "file"]\n allow = always\n')

/** Runs a Git command that must stop at conflicts. */
const stops = (cwd: string, ...args: string[]) => expect(() => git(cwd, ...args), args.join(' ')).toThrow()

/** Pushes a commit to main on origin, as another developer would. */
function theirs({ origin }: Repository, files: Record<string, string>, message = 'Theirs') {
  const other = clone(origin)
  commitAll(other, message, files)
  git(other, 'push', '-q', 'origin', 'main')
}

function addSubmodule({ worktree }: Repository, name: string) {
  git(worktree, 'submodule', '--quiet', 'add', createOrigin({ 'lib.txt': 'lib\n' }), name)
  commitAll(worktree, `Add ${name}`)
}

/** States in which a task's repository can be. Each function creates one on the branch "task", which origin does not
 * have yet. */
const repositories: Record<string, (repository: Repository) => void> = {
  'a merge that mends': (repository) => {
    const { worktree } = repository
    commitAll(worktree, 'Mine', { 'mine.txt': '' })
    theirs(repository, { 'theirs.txt': '' })
    git(worktree, 'fetch', '-q')
    git(worktree, 'merge', '-q', '--no-commit', 'origin/main')
    commitAll(worktree, 'Merge and mend', { 'mended.txt': 'only here\n' })
  },
  'a merge, and origin went on': (repository) => {
    repositories['a merge that mends']!(repository)
    theirs(repository, { 'later.txt': '' })
  },
  'commits on a detached HEAD, and origin went on': (repository) => {
    git(repository.worktree, 'checkout', '-q', '--detach')
    commitAll(repository.worktree, 'Detached', { 'mine.txt': '' })
    theirs(repository, { 'theirs.txt': '' })
  },
  'another branch on top that moves along': (repository) => {
    const { worktree } = repository
    git(worktree, 'config', 'rebase.updateRefs', 'true')
    git(worktree, 'config', 'merge.ff', 'only')
    commitAll(worktree, 'First half', { 'mine.txt': '' })
    git(worktree, 'branch', 'half')
    commitAll(worktree, 'Second half', { 'more.txt': '' })
    theirs(repository, { 'theirs.txt': '' })
  },
  'submodules that the user has, and one with work of its own': (repository) => {
    const { worktree, checkout } = repository
    for (const name of ['unused', 'library']) addSubmodule(repository, name)
    git(worktree, 'push', '-q', 'origin', 'HEAD:main')
    git(worktree, 'submodule', '--quiet', 'deinit', '-f', 'unused')
    git(checkout, 'pull', '-q', 'origin', 'main')
    git(checkout, 'submodule', '--quiet', 'update', '--init')
    git(checkout, 'config', 'submodule.recurse', 'true')
    git(checkout, 'config', 'submodule.library.ignore', 'all')
    git(join(worktree, 'library'), 'checkout', '-q', '--detach')
    commitAll(join(worktree, 'library'), 'Never pushed', { 'own.txt': '' })
    writeFiles(worktree, { 'library/new.txt': 'untracked\n' })
    const other = clone(repository.origin, '--recurse-submodules')
    for (const name of ['unused', 'library']) {
      commitAll(join(other, name), 'Newer', { 'newer.txt': '' })
      git(join(other, name), 'push', '-q', 'origin', 'HEAD:main')
    }
    commitAll(other, 'Newer submodules')
    git(other, 'push', '-q', 'origin', 'main')
    writeFiles(worktree, { 'mine.txt': '' })
    git(worktree, 'add', 'mine.txt')
    git(worktree, 'commit', '-q', '-m', 'Mine')
  },
  'a submodule whose newest commit is nowhere else': (repository) => {
    const { worktree } = repository
    addSubmodule(repository, 'library')
    commitAll(join(worktree, 'library'), 'Never pushed', { 'own.txt': '' })
    commitAll(worktree, 'Newer library')
  },
  'staged files that changed or went away since': ({ worktree }) => {
    writeFiles(worktree, { 'a.txt': 'staged\n', 'gone.txt': 'only staged\n' })
    git(worktree, 'add', '-A')
    writeFiles(worktree, { 'a.txt': 'changed since\n' })
    rmSync(join(worktree, 'gone.txt'))
  },
  'a repository inside that a generator made': ({ worktree }) => {
    git(worktree, 'init', '-q', 'inner')
    commitAll(join(worktree, 'inner'), 'Generated', { 'generated.txt': 'only here\n' })
  },
  'a repository inside that was committed': (repository) => {
    repositories['a repository inside that a generator made']!(repository)
    commitAll(repository.worktree, 'Pointer')
  },
  'ignored files that origin begins to track': (repository) => {
    const { worktree } = repository
    commitAll(worktree, 'Mine', { '.gitignore': '.env\nbuild/\nlocal\n' })
    writeFiles(worktree, { '.env': 'my secret\n', 'build/out.txt': 'built\n', 'local/deep.txt': 'mine\n' })
    theirs(repository, { '.env': 'theirs\n', 'build/out.txt': 'theirs\n', local: 'a file\n' })
  },
  'a changed file that Git was told to overlook': (repository) => {
    const { worktree } = repository
    git(worktree, 'update-index', '--assume-unchanged', 'a.txt')
    writeFiles(worktree, { 'a.txt': 'my own settings\n', 'new.txt': '' })
    theirs(repository, { 'a.txt': 'theirs\n' })
  },
  'settings that map everything one to one': (repository) => {
    const { checkout, worktree } = repository
    git(checkout, 'tag', 'mark')
    git(checkout, 'notes', 'add', '-m', 'Remember')
    commitAll(checkout, 'Never pushed', { 'b.txt': '' })
    for (const kind of ['heads', 'tags', 'notes'])
      git(checkout, 'config', '--add', 'remote.origin.fetch', `+refs/${kind}/*:refs/${kind}/*`)
    for (const name of ['fetch.prune', 'fetch.pruneTags']) git(checkout, 'config', name, 'true')
    commitAll(worktree, 'Mine', { 'mine.txt': '' })
    theirs(repository, { 'theirs.txt': '' })
  },
  ...Object.fromEntries(
    ['merge', 'apply'].map((backend) => [
      `a rebase (${backend}) whose conflicts are resolved`,
      (repository: Repository) => {
        const { worktree } = repository
        commitAll(worktree, 'Mine', { 'a.txt': 'mine\n' })
        commitAll(worktree, 'Mine too', { 'more.txt': '' })
        theirs(repository, { 'a.txt': 'theirs\n' })
        git(worktree, 'fetch', '-q')
        stops(worktree, '-c', `rebase.backend=${backend}`, 'rebase', 'origin/main')
        writeFiles(worktree, { 'a.txt': 'both\n' })
        git(worktree, 'add', 'a.txt')
      },
    ]),
  ),
  'a rebase whose resolution was committed by hand': (repository) => {
    repositories['a rebase (merge) whose conflicts are resolved']!(repository)
    git(repository.worktree, 'commit', '-q', '-m', 'By hand')
  },
  'a merge whose conflicts are resolved': (repository) => {
    const { worktree } = repository
    commitAll(worktree, 'Mine', { 'a.txt': 'mine\n' })
    theirs(repository, { 'a.txt': 'theirs\n' })
    git(worktree, 'fetch', '-q')
    stops(worktree, 'merge', 'origin/main')
    writeFiles(worktree, { 'a.txt': 'both\n' })
    git(worktree, 'add', 'a.txt')
  },
  'two picked commits, the first one resolved': ({ checkout, worktree }) => {
    commitAll(worktree, 'Mine', { 'a.txt': 'mine\n' })
    commitAll(checkout, 'Picked', { 'a.txt': 'theirs\n' })
    commitAll(checkout, 'Picked too', { 'picked.txt': '' })
    stops(worktree, 'cherry-pick', 'main~1', 'main')
    writeFiles(worktree, { 'a.txt': 'both\n' })
    git(worktree, 'add', 'a.txt')
  },
  'a patch that did not apply': ({ checkout, worktree }) => {
    commitAll(worktree, 'Mine', { 'a.txt': 'mine\n' })
    commitAll(checkout, 'Patch', { 'a.txt': 'theirs\n' })
    git(checkout, 'format-patch', '-q', '-1', '-o', join(checkout, '.git'))
    stops(worktree, 'am', join(checkout, '.git/0001-Patch.patch'))
    writeFiles(worktree, { 'a.txt': 'by hand\n' })
  },
}

/** Returns what an operation on the task must not change: the user's other refs, the files of their checkout, and the
 * repository's settings. */
const usersOwn = ({ checkout }: Repository) => ({
  refs: git(checkout, 'for-each-ref', '--format=%(objectname) %(refname)')
    .split('\n')
    .filter((ref) => !/ refs\/(heads\/task$|remotes\/|quillmere\/)/.test(ref)),
  files: git(checkout, 'status', '--porcelain'),
  settings: git(checkout, 'config', '--local', '--list')
    .split('\n')
    .filter((setting) => !setting.startsWith('branch.task.')),
})

/** Checks that somebody who clones origin gets the pushed commit, including the files of its submodules. */
function expectOthersHaveIt({ origin, worktree }: Repository) {
  const other = clone(origin, '--recurse-submodules')
  expect(git(other, 'rev-parse', 'HEAD')).toBe(git(worktree, 'rev-parse', 'HEAD'))
  for (const [, name] of git(other, 'ls-tree', '-r', 'HEAD').matchAll(/^160000 .*\t(.+)$/gm))
    expect(readdirSync(join(other, name!)), name).not.toEqual([])
}

const targetRemoteBranch = 'origin/main'
const operations: Record<string, (repository: Repository) => Promise<GitOperationResult | RemoteBranchList>> =
  {
    abort: abortGitOperation,
    commit: (input) => commitTaskWorkspace({ ...input, message: 'Commit' }),
    fetch: fetchTaskRemoteBranches,
    rebase: (input) => syncMergeTaskWorkspace({ ...input, targetRemoteBranch }),
    'sync and push': (input) => syncMergeTaskWorkspace({ ...input, targetRemoteBranch, push: true }),
    'force push': (input) => forcePushTaskWorkspace({ ...input, targetRemoteBranch }),
    reset: resetTaskChanges,
    replace: (input) => replaceTaskBranchFromRemote({ ...input, targetRemoteBranch }),
  }

const orders = [
  ['commit', 'sync and push', 'force push', 'replace'],
  ['abort', 'reset', 'replace', 'fetch', 'rebase'],
]

test.each(
  Object.keys(repositories).flatMap((name) => orders.map((order) => [name, order[0]!, order] as const)),
)('nothing is lost: %s, beginning with %s', async (name, _, order) => {
  const repository = taskWorktree()
  repositories[name]!(repository)
  const own = usersOwn(repository)
  const steps: string[] = []
  for (const operation of order) {
    const before = everything(repository)
    const result = await operations[operation]!(repository)
    const told = `${operation}: ${result.error ?? 'done'}`
    const listed = new Set('changedFiles' in result ? result.changedFiles?.map(({ path }) => path) : [])
    expect(lostSince(before, repository, listed), told).toEqual([])
    expect(usersOwn(repository), told).toEqual(own)
    const backups = git(repository.checkout, 'for-each-ref', '--format=%(refname)', 'refs/quillmere')
    steps.push(...(result.steps ?? []).map(({ message }) => message))
    for (const ref of backups.split('\n').filter(Boolean)) expect(steps.join('\n'), told).toContain(ref)
    if (result.ok && operation.endsWith('push')) expectOthersHaveIt(repository)
  }
})

test('a worktree that goes to another branch keeps the ignored files that are tracked there', async () => {
  const repository = taskWorktree()
  repositories['ignored files that origin begins to track']!(repository)
  const { worktree, taskBinding } = repository
  git(worktree, 'fetch', '-q')
  git(worktree, 'branch', '--no-track', 'other', 'origin/main')
  const before = files(worktree)
  expect((await changeTaskBranch({ taskBinding, workingBranch: 'other' })).error).toContain('.env')
  expect(files(worktree)).toEqual(before)
})

test('a worktree that its user has made comes back to its branch with all changes, and conflicts wait', async () => {
  const repository = taskWorktree({ 'a.txt': 'one\n', 'b.txt': 'one\n' })
  const { checkout } = repository
  const worktree = join(emptyFolder(), 'chosen')
  git(repository.worktree, 'checkout', '-q', '--detach')
  git(checkout, 'worktree', 'add', '-q', worktree, 'task')
  const chosen: Repository = { ...repository, worktree, taskBinding: bindingOf(worktree) }
  addSubmodule(chosen, 'library')
  commitAll(worktree, 'Mine', { 'a.txt': 'mine\n', 'new.txt': 'committed\n', '.gitignore': '.env\n' })
  const newer = commitAll(join(worktree, 'library'), 'Newer', { 'newer.txt': '' })
  commitAll(worktree, 'Newer library')
  const repair = async () => {
    const before = everything(chosen)
    const result = await changeTaskBranch({ taskBinding: chosen.taskBinding, workingBranch: 'task' })
    expect(lostSince(before, chosen)).toEqual([])
    return result
  }
  git(worktree, 'checkout', '-q', 'HEAD~1')
  git(worktree, 'submodule', '--quiet', 'update')
  expect(await repair()).toMatchObject({ ok: true })
  expect(git(join(worktree, 'library'), 'rev-parse', 'HEAD')).toBe(newer)
  expect(git(worktree, 'status', '--porcelain')).toBe('')

  git(worktree, 'checkout', '-q', 'origin/main')
  rmSync(join(worktree, 'library'), { recursive: true, force: true })
  writeFiles(worktree, { 'a.txt': 'changed\n', 'b.txt': 'staged\n', 'new.txt': 'new\n' })
  git(worktree, 'add', 'b.txt')
  const refused = await repair()
  expect(readGitFailure(refused.error!).sentence).toMatch(
    /^The branch has a file of the same name .*: new.txt\./,
  )
  rmSync(join(worktree, 'new.txt'))
  expect(await repair()).toMatchObject({ ok: false, operationState: { conflictedFiles: ['a.txt'] } })
  expect(git(worktree, 'status', '--porcelain')).toBe('UU a.txt\n M b.txt')
})

test('the backup of an aborted rebase holds the files outside of a sparse checkout, too', async () => {
  const repository = taskWorktree({ 'app/a.txt': 'one\n', 'docs/a.txt': 'one\n' })
  const { worktree, taskBinding } = repository
  commitAll(worktree, 'Mine', { 'app/a.txt': 'mine\n' })
  theirs(repository, { 'app/a.txt': 'theirs\n' })
  git(worktree, 'sparse-checkout', 'set', 'app')
  git(worktree, 'fetch', '-q')
  stops(worktree, 'rebase', 'origin/main')
  writeFiles(worktree, { 'app/a.txt': 'both\n' })
  expect(await abortGitOperation({ taskBinding })).toMatchObject({ ok: true })
  const [backup = ''] = git(worktree, 'for-each-ref', '--format=%(refname)', 'refs/quillmere').split('\n')
  expect(git(worktree, 'ls-tree', '-r', '--name-only', backup)).toBe('app/a.txt\ndocs/a.txt')
})
