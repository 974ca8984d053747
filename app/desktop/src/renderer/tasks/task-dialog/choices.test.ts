import type { Task } from '@quillmere/domain/cloud-records'
import type { DirectoryDetectionResult, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createRoot } from 'solid-js'
import { createStore } from 'solid-js/store'
import { expect, onTestFinished, test, vi } from 'vitest'
import { installMemoryBridge } from '../../lib/testing/memory-bridge.ts'
import { createBranchChoice } from './branches.ts'
import { createWorkspaceChoice, type WorkspaceChoiceProps } from './workspace-choice.ts'

const live = <Made>(make: () => Made) =>
  createRoot((end) => {
    onTestFinished(end)
    return make()
  })

test('the tracking branch follows the working branch until the user chooses another one', () => {
  const branches = createBranchChoice(
    () => undefined,
    () => ['origin/develop', 'origin/theirs'],
  )
  expect(branches.sourceBranch()).toBe('origin/develop')
  const type = (name: string) => {
    for (let end = 0; end <= name.length; end++) branches.setWorkingBranch(name.slice(0, end))
  }
  type('fix/login')
  expect(branches.trackingBranch()).toBe('origin/fix/login')
  branches.setTrackingBranch('fix/l')
  // While the user types the new name, it is equal to the tracking branch's name for a moment ("fix/l"). The tracking
  // branch must not follow the working branch from then on.
  type('fix/later')
  expect([branches.trackingBranch(), branches.needsCare()]).toEqual(['origin/fix/l', true])
  type('fix/l')
  expect(branches.needsCare()).toBe(false)
  type('theirs')
  branches.setTrackingBranch('theirs')
  expect(branches.trackingBranchHint()).toMatch(/^origin\/theirs exists already/)
  branches.setSourceBranch('origin/theirs')
  expect(branches.needsCare()).toBe(false)
  branches.setTrackingBranch('a..b')
  expect(branches.trackingBranch()).toBe('a..b')
  expect(branches.values).toThrow('Target branch contains unsupported characters.')
})

test.each([undefined, 'origin/x', 'origin/other'])(
  'an edited task keeps the branches that its user has not touched, the tracking branch %s too',
  (trackingBranch) => {
    const task = { workingBranch: 'x', trackingBranch, sourceBranch: 'main' } as Task
    const branches = createBranchChoice(
      () => task,
      () => ['origin/main', 'origin/develop'],
    )
    expect(branches.sourceBranch()).toBe('origin/main')
    expect(branches.values()).toEqual({ sourceBranch: 'main', workingBranch: 'x', trackingBranch })
    branches.setSourceBranch('origin/develop')
    branches.setTrackingBranch('develop')
    expect(branches.values()).toMatchObject({
      sourceBranch: 'origin/develop',
      trackingBranch: 'origin/develop',
    })
  },
)

const props = (more: Partial<WorkspaceChoiceProps>): WorkspaceChoiceProps => ({
  mode: 'create',
  projectName: 'Mere',
  repositoryUrl: 'https://example.com/mere.git',
  reusableRepoPath: '',
  ...more,
})

test('what was found in a directory counts only for the path and host that stand in the fields', async () => {
  const { bridge } = installMemoryBridge()
  const answers: ((result: DirectoryDetectionResult) => void)[] = []
  const detectDirectory = vi.fn(() => new Promise<DirectoryDetectionResult>((answer) => answers.push(answer)))
  Object.assign(bridge, { workspace: { detectDirectory } })
  const found = (path: string): DirectoryDetectionResult => ({ ok: true, path, setupMode: 'managed-clone' })
  const workspace = live(() => createWorkspaceChoice(props({ reusableRepoPath: '/old' })))

  workspace.setPath('/new')
  const looking = workspace.check()
  answers[0]!(found('/old'))
  await Promise.resolve()
  expect([workspace.directory().path(), workspace.ready(), workspace.local.detecting()]).toEqual([
    '/new',
    false,
    true,
  ])
  answers[1]!(found('/new/'))
  await looking
  expect([workspace.directory().path(), workspace.ready()]).toEqual(['/new/', true])

  workspace.choose('ssh')
  expect(workspace.problem()).toBe('SSH target is required.')
  workspace.setTarget('one')
  const late = workspace.check()
  workspace.setTarget('two')
  answers[2]!(found('/home'))
  await late
  const typedOver = workspace.check()
  workspace.remote.enter()
  answers[3]!(found('/home'))
  await typedOver
  expect([workspace.remote.path(), workspace.ready()]).toEqual(['~', false])
})

test.each([
  ['/picked', '/picked'],
  [null, '/old'],
])('"Save" waits for the folder that is being picked, here %s', async (picked, expected) => {
  const { bridge } = installMemoryBridge()
  let answer!: (path: string | null) => void
  Object.assign(bridge, {
    filesystem: { selectDirectory: () => new Promise((resolve) => (answer = resolve)) },
    workspace: {
      detectDirectory: async ({ path }: { path: string }) => ({ ok: true, path, setupMode: 'managed-clone' }),
    },
  })
  const workspace = live(() => createWorkspaceChoice(props({ reusableRepoPath: '/old' })))
  await workspace.check()
  workspace.pickLocal('')
  const saving = workspace.becomesReady()
  answer(picked)
  expect([await saving, workspace.values().directoryPath]).toEqual([true, expected])
})

test('a binding that changes while it is edited is taken over, but not over what the user chose', () => {
  const binding = { taskId: 't', worktreePath: '/a', updatedAt: '1' } as TaskWorkspaceBinding
  const [given, give] = createStore(props({ mode: 'edit', workspaceBinding: binding }))
  const workspace = live(() => createWorkspaceChoice(given))
  give('workspaceBinding', { ...binding, worktreePath: '/b', updatedAt: '2' })
  expect(workspace.values().directoryPath).toBe('/b')
  workspace.setPath('/mine')
  give('workspaceBinding', { ...binding, worktreePath: '/c', updatedAt: '3' })
  expect(workspace.values().directoryPath).toBe('/mine')
})
