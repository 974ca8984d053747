import { join } from 'node:path'
import { formatGitOperationStateLabel } from '@quillmere/domain/paused-operation'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { afterEach, expect, test } from 'vitest'
import { pathForGit } from '../location.ts'
import { clone, commitAll, createOrigin, emptyFolder, git, writeFiles } from '../testing/repositories.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { readGitOperationState } from './inspect.ts'
import { retryOnStaleLock } from './locks.ts'
import { originHasBranch, resolveOptionalBaseRef, resolveWorktreeBaseRef } from './refs.ts'
import { gitLfsMissingMessage, normalizeGitErrorMessage, runGit } from './run.ts'
import { isSameRepository } from './same-repository.ts'
import { inJobContext, progressSteps, pushStep, withSteps } from './steps.ts'
import { attributesUseGitLfs } from './tools.ts'

const here: WorkspaceLocation = { kind: 'local' }

afterEach(() => {
  delete process.env.GIT_DIR
})

test('Git works on the repository that it is told, and its failures hide passwords', async () => {
  const checkout = clone(createOrigin())
  process.env.GIT_DIR = join(emptyFolder(), 'elsewhere')
  const { stdout } = await runGit(['rev-parse', '--show-toplevel'], checkout)
  expect(stdout.trim()).toBe(pathForGit(here, checkout))

  const url = 'http://me:pass-word@127.0.0.1:1/app.git'
  const failure = await runGit(['fetch', url], checkout).catch((error) => error)
  expect(failure.message).toMatch(/^git fetch http:\/\/127\.0\.0\.1:1\/app\.git failed with code 128: /)
  expect(JSON.stringify([failure, failure.stack])).not.toContain('pass-word')
  await expect(runGit(['status'], '/no/such')).rejects.toThrow('Working directory does not exist: /no/such')
})

test('Git speaks English on a Chinese system, where its words are read', async () => {
  const { LANG, LANGUAGE } = process.env
  Object.assign(process.env, { LANG: 'C.UTF-8', LANGUAGE: 'zh_CN' })
  try {
    await expect(runGit(['status'], emptyFolder())).rejects.toThrow('not a git repository')
  } finally {
    for (const [name, value] of Object.entries({ LANG, LANGUAGE }))
      if (value === undefined) delete process.env[name]
      else process.env[name] = value
  }
})

test('a fetch that another one has overtaken is done again, though not for ever', async () => {
  const checkout = clone(createOrigin())
  const before = git(checkout, 'rev-parse', 'HEAD')
  const now = commitAll(checkout, 'Next', { 'b.txt': '' })
  // Git prints the same error for every ref that another process has changed first, whichever command was used.
  const move = (expected: () => string) =>
    retryOnStaleLock({ location: here, path: checkout }, () =>
      runGit(['update-ref', 'refs/remotes/origin/main', now, expected()], checkout),
    )
  await expect(move(() => now)).rejects.toThrow('cannot lock ref')
  const expected = [now, before]
  await move(() => expected.shift()!)
  expect(git(checkout, 'rev-parse', 'origin/main')).toBe(now)
})

test('a base branch is found under any of its names', async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  git(checkout, 'branch', 'local')
  const find = (name: string) => resolveOptionalBaseRef({ location: here, path: checkout }, name)
  for (const name of ['main', 'origin/main', 'refs/heads/main'])
    expect(await find(name)).toBe('refs/remotes/origin/main')
  expect(await find('local')).toBe('refs/heads/local')
  expect(await find('--git-dir')).toBe('')
  expect(await resolveWorktreeBaseRef({ location: here, path: checkout }, 'origin/main')).toBe('origin/main')
  await expect(resolveWorktreeBaseRef({ location: here, path: checkout }, 'none')).rejects.toThrow(
    'Base branch none was not found in worktree.',
  )
})

test('a branch that a single-branch checkout never fetched counts as there', async () => {
  const origin = createOrigin()
  git(origin, 'branch', 'feature/x', 'main')
  const checkout = clone(`file://${origin}`, '--depth', '1', '--single-branch')
  expect(await originHasBranch({ location: here, path: checkout }, 'none')).toBe(false)
  expect(await originHasBranch({ location: here, path: checkout }, 'feature/x')).toBe(true)
  expect(git(checkout, 'rev-parse', 'refs/remotes/origin/feature/x')).toBe(git(origin, 'rev-parse', 'main'))

  // If origin cannot be reached, it may still have the branch, so this must fail: the caller would otherwise create a
  // different branch of the same name.
  git(checkout, 'remote', 'set-url', 'origin', '/no/such.git')
  await expect(originHasBranch({ location: here, path: checkout }, 'other')).rejects.toThrow('/no/such.git')
  git(checkout, 'remote', 'remove', 'origin')
  expect(await originHasBranch({ location: here, path: checkout }, 'other')).toBe(false)
})

test('an operation that stopped half-way is read with its conflicts', async () => {
  const checkout = clone(createOrigin())
  const state = () => readGitOperationState({ location: here, path: checkout }, 'task')
  expect(await state()).toBeUndefined()

  git(checkout, 'checkout', '-q', '-b', 'task')
  commitAll(checkout, 'Mine', { 'ä b.txt': 'mine\n' })
  const original = git(checkout, 'rev-parse', 'HEAD')
  git(checkout, 'checkout', '-q', 'main')
  const onto = commitAll(checkout, 'Theirs', { 'ä b.txt': 'theirs\n' })

  for (const kind of ['merge', 'cherry-pick']) {
    expect(() => git(checkout, kind, 'task')).toThrow()
    expect(await state()).toMatchObject({
      kind,
      branch: 'main',
      target: original,
      conflictedFiles: ['ä b.txt'],
    })
    git(checkout, kind, '--abort')
  }
  git(checkout, 'checkout', '-q', 'task')
  expect(() => git(checkout, 'rebase', 'main')).toThrow()
  const rebase = await state()
  expect(rebase).toMatchObject({ kind: 'rebase', branch: 'task', target: onto, originalHead: original })
  expect(formatGitOperationStateLabel(rebase!)).toBe('Rebase is paused with conflicts: ä b.txt.')
  writeFiles(checkout, { 'ä b.txt': 'both\n' })
  git(checkout, 'add', '-A')
  expect(formatGitOperationStateLabel((await state())!)).toBe('Rebase is in progress.')
})

test('a long operation answers its steps, and what it raises is the last of them', async () => {
  interface Result {
    ok: boolean
    steps: SetupStep[]
    error?: string
    branch?: string
  }
  const seen: string[] = []
  const onStep = (step: SetupStep) => seen.push(step.message)
  const good = await inJobContext({ onStep }, () =>
    withSteps<Result>({ fallback: 'No.' }, async () => {
      pushStep('info', 'Cloning https://me:secret@example.com/a', 'cloning')
      return { branch: 'main' }
    }),
  )
  expect(good).toMatchObject({ ok: true, branch: 'main', steps: [{ status: 'cloning' }] })
  expect(seen).toEqual(['Cloning https://example.com/a'])

  const bad = await withSteps<Result>({ fallback: 'No.' }, async () => {
    throw 'text'
  })
  expect(bad).toMatchObject({ ok: false, error: 'No.', steps: [{ level: 'error', status: 'broken' }] })
})

test('a missing Git LFS is recognised in what Git says', () => {
  for (const text of [
    'git-lfs filter-process: 1: git-lfs: not found',
    'bash: git-lfs: command not found',
    "git: 'lfs' is not a git command. See 'git --help'.",
  ])
    expect(normalizeGitErrorMessage(text)).toBe(gitLfsMissingMessage())
  expect(normalizeGitErrorMessage('fatal: no')).toBe('fatal: no')
  expect(attributesUseGitLfs('# *.png filter=lfs\n*.txt text')).toBe(false)
  expect(attributesUseGitLfs('*.txt text\r\n*.png filter=lfs diff=lfs merge=lfs -text\r\n')).toBe(true)
})

test.skipIf(sshMissing)('a host by another name in the settings of SSH is the same one', async () => {
  const { target } = await startSshHost()
  const same = (url: string) => isSameRepository(here, `${target}:team/app.git`, ['https://other/x', url])
  expect(await same('ssh://git@127.0.0.1:2222/team/app')).toBe(true)
  expect(await same('https://127.0.0.1/team/other')).toBe(false)
})

test('of the percentages that Git tells only the last of each kind is kept', async () => {
  const told = ['Receiving objects:  5% (1/20)', 'Receiving objects: 100% (20/20), done.', 'From origin']
  const { steps } = await withSteps({ fallback: '' }, async () => {
    const tell = progressSteps('fetching')
    for (const line of ['remote: Counting objects: 50% (1/2)', ...told]) tell(line)
    return {}
  })
  expect(steps.map(({ message }) => message)).toEqual([
    'remote: Counting objects: 50% (1/2)',
    ...told.slice(1),
  ])
})
