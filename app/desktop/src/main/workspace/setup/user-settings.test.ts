import { appendFileSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { WorkspaceLocation, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { afterEach, beforeAll, describe, expect, test } from 'vitest'
import { clone, createOrigin, emptyFolder, emptyOrigin, git } from '../testing/repositories.ts'
import { setupInput } from '../testing/setup-input.ts'
import { sshMissing, startSshHost } from '../testing/sshd.ts'
import { setupTaskGitWorkspace } from './setup.ts'

const config = process.env.GIT_CONFIG_GLOBAL!
const settings = readFileSync(config, 'utf8')
afterEach(() => writeFileSync(config, settings))

let target = ''
beforeAll(async () => {
  if (!sshMissing) target = (await startSshHost()).target
})

function program(name: string, script: string): string {
  const path = join(emptyFolder(), name)
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return path
}

async function setUp(input: WorkspaceSetupInput) {
  const { error, taskBinding, steps } = await setupTaskGitWorkspace({ ...input, taskType: 'test' })
  expect(error).toBeUndefined()
  return { worktree: taskBinding!.worktreePath!, steps: steps.map(({ message }) => message).join('\n') }
}

describe.each(['local', 'ssh'] as const)('%s', (kind) => {
  const location = (): WorkspaceLocation => (kind === 'ssh' ? { kind, target } : { kind })

  test.skipIf(kind === 'ssh' && sshMissing)(
    'a clone uses the key that its user chose by folder',
    async () => {
      const projectRoot = emptyFolder()
      const ssh = program('fake-ssh', 'for last; do :; done\nexec sh -c "$last"')
      const included = join(emptyFolder(), 'client')
      writeFileSync(included, `[core]\n sshCommand = ${ssh}\n`)
      appendFileSync(config, `[includeIf "gitdir:${projectRoot}/"]\n path = ${included}\n`)
      const url = `git@client.invalid:${createOrigin()}`
      const { worktree } = await setUp(setupInput(url, { projectRoot }, { location: location() }))
      expect(existsSync(join(worktree, 'a.txt'))).toBe(true)
    },
  )

  test.skipIf(kind === 'ssh' && sshMissing)('a hook that fails spoils no clone and no worktree', async () => {
    const hook = program('post-checkout', 'echo No node here >&2; exit 255')
    appendFileSync(config, `[core]\n hooksPath = ${join(hook, '..')}\n`)
    const input = setupInput(createOrigin(), { projectRoot: emptyFolder() }, { location: location() })
    const { worktree, steps } = await setUp(input)
    expect(steps.match(/a post-checkout hook failed: No node here/g)).toHaveLength(2)
    expect(git(worktree, 'status', '--porcelain')).toBe('')
  })

  test.skipIf(kind === 'ssh' && sshMissing)('a lock that a killed Git left holds nobody up', async () => {
    const origin = emptyOrigin()
    const checkout = clone(origin)
    writeFileSync(join(checkout, '.git/config.lock'), '')
    await setUp(setupInput(origin, { existingRepoPath: checkout }, { location: location() }))
    expect(existsSync(join(checkout, '.git/config.lock'))).toBe(false)
  })
})

test("the main worktree keeps the settings that are its own, and the task's gets none of them", async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  git(checkout, 'config', 'core.worktree', checkout)
  const { worktree } = await setUp(setupInput(origin, { existingRepoPath: checkout }))
  const tops = [worktree, checkout, join(checkout, '.git')].map((path) =>
    git(path, 'rev-parse', '--show-toplevel'),
  )
  expect(tops).toEqual([worktree, checkout, checkout])
})

test('a new branch follows none; one that exists on origin goes on from there and says so', async () => {
  const origin = createOrigin()
  git(origin, 'branch', 'known', 'main')
  const place = { existingRepoPath: clone(origin) }
  const fresh = await setUp(setupInput(origin, place))
  expect(() => git(fresh.worktree, 'rev-parse', '@{upstream}')).toThrow('no upstream')
  const known = await setUp(setupInput(origin, place, { workingBranch: 'known' }))
  expect(git(known.worktree, 'rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/known')
  expect(known.steps).toContain('known exists on origin. The task continues from there, not from main.')
})

test('Git LFS that was installed and never set up is no Git LFS', async () => {
  const origin = createOrigin({ '.gitattributes': '*.png filter=lfs diff=lfs merge=lfs -text\n' })
  const path = process.env.PATH
  process.env.PATH = `${join(program('git-lfs', 'exit 0'), '..')}${delimiter}${path}`
  try {
    const input = setupInput(origin, { existingRepoPath: clone(origin) })
    expect((await setupTaskGitWorkspace(input)).error).toContain('Run `git lfs install`')
    appendFileSync(config, '[filter "lfs"]\n smudge = cat\n clean = cat\n')
    await setUp(input)
  } finally {
    process.env.PATH = path
  }
})

test('a checkout that was moved is named', async () => {
  const origin = createOrigin()
  const checkout = clone(origin)
  const input = setupInput(origin, { existingRepoPath: checkout })
  renameSync(checkout, `${checkout}-moved`)
  expect((await setupTaskGitWorkspace(input)).error).toBe(`No such directory: ${checkout}`)
})
