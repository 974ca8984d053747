import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { expect, test } from 'vitest'
import { clone, createOrigin, emptyFolder, git } from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { setupTaskGitWorkspace } from './setup.ts'

async function setUp(input: WorkspaceSetupInput) {
  const { error, taskBinding } = await setupTaskGitWorkspace({ taskType: 'test', ...input })
  expect(error).toBeUndefined()
  return { worktree: taskBinding!.worktreePath! }
}

test('set-ups of one repository do not wait for a slow hook, which runs once in each finished worktree', async () => {
  const hooks = emptyFolder()
  const [held, log] = [join(hooks, 'held'), join(hooks, 'log')]
  const script = `#!/bin/sh\necho "$1 $3 $(git status --porcelain)" >> ${log}\nwhile [ -e ${held} ]; do sleep 0.05; done\n`
  const origin = createOrigin()
  const checkout = clone(origin)
  writeFileSync(join(hooks, 'post-checkout'), script, { mode: 0o755 })
  git(checkout, 'config', 'core.hooksPath', hooks)
  writeFileSync(held, '')
  const runs = () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : [])
  const both = [1, 2].map(() => setUp(setupInput(origin, { existingRepoPath: checkout })))
  await expect.poll(runs).toHaveLength(2)
  rmSync(held)
  await Promise.all(both)
  expect(runs()).toEqual([`${'0'.repeat(40)} 1 `, `${'0'.repeat(40)} 1 `])
})
