import { expect, test } from 'vitest'
import { assertWorkingBranch, normalizeOriginRemoteBranch } from './origin-branch.ts'

test('a target names a branch of origin', () => {
  expect(normalizeOriginRemoteBranch('refs/remotes/origin/feature/x')).toBe('origin/feature/x')
  expect(normalizeOriginRemoteBranch(' remotes/origin/main ')).toBe('origin/main')
  for (const name of ['origin/a@b', 'origin/release/1.2'])
    expect(normalizeOriginRemoteBranch(name)).toBe(name)
  for (const name of ['origin/HEAD', 'upstream/main', 'main', '', undefined])
    expect(() => normalizeOriginRemoteBranch(name), name).toThrow('Choose a target branch under origin.')
  for (const end of [
    '',
    'a..b',
    'x.lock',
    '.hidden',
    '-m',
    'a//b',
    'a b',
    'a~1',
    '@',
    'x.',
    'x@{1}',
    'a\\b',
    'a:b',
  ])
    expect(() => normalizeOriginRemoteBranch(`origin/${end}`), end).toThrow(
      'Target branch contains unsupported characters.',
    )
})

test('no working branch is an option of Git', () => {
  for (const name of ['task/x', ' a-b ']) expect(() => assertWorkingBranch(name), name).not.toThrow()
  for (const name of ['-m', ' --force', 'a b', 'detached HEAD'])
    expect(() => assertWorkingBranch(name), name).toThrow(`named ${name.trim()}.`)
})
