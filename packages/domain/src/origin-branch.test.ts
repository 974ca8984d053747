import { expect, test } from 'vitest'
import { normalizeOriginRemoteBranch } from './origin-branch.ts'

test('a target names a branch of origin', () => {
  expect(normalizeOriginRemoteBranch('refs/remotes/origin/feature/x')).toBe('origin/feature/x')
  expect(normalizeOriginRemoteBranch(' remotes/origin/main ')).toBe('origin/main')
  for (const name of ['origin/a@b', 'origin/release/1.2'])
    expect(normalizeOriginRemoteBranch(name)).toBe(name)
  for (const name of ['origin/HEAD', 'upstream/main', 'main', ''])
    expect(() => normalizeOriginRemoteBranch(name), name).toThrow('Choose a target branch under origin.')
  for (const end of [
    '',
    'a..b',
    'x.lock',
    '.hidden',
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
