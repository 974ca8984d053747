import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { commitAll, git, testFolder } from '../../workspace/testing/repositories.ts'
import { buildSandboxPolicy } from './permissions.ts'

test('an agent that may not write everywhere can still commit in its worktree', async () => {
  const repository = join(testFolder, 'repository')
  const worktree = join(testFolder, 'tree')
  const plain = join(testFolder, 'plain')
  for (const folder of [repository, plain]) mkdirSync(folder)
  git(repository, 'init', '-q')
  commitAll(repository, 'first', { 'a.txt': 'a' })
  git(repository, 'worktree', 'add', '-q', worktree)
  const roots = async (folder: string) => {
    const policy = await buildSandboxPolicy(folder, 'auto')
    return policy.type === 'workspaceWrite' ? policy.writableRoots : policy.type
  }
  expect(await roots(worktree)).toEqual([
    worktree,
    join(repository, '.git', 'worktrees', 'tree'),
    join(repository, '.git'),
  ])
  expect(await roots(repository)).toEqual([repository, join(repository, '.git')])
  expect(await roots(plain)).toEqual([plain])
  // The repository's own folder has moved since the last turn, and a file stands in its place.
  const apart = join(testFolder, 'apart')
  git(repository, 'init', '-q', '--separate-git-dir', apart)
  expect(await roots(worktree)).toEqual([worktree, join(apart, 'worktrees', 'tree'), apart])
  expect(await buildSandboxPolicy(worktree, 'full-access')).toEqual({ type: 'dangerFullAccess' })
  expect(await buildSandboxPolicy(repository, 'auto', true)).toEqual({
    type: 'readOnly',
    networkAccess: true,
  })
})
