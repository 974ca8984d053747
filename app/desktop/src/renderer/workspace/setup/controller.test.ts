import { existsSync, rmSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { emptyFolder, git } from '../../../main/workspace/testing/repositories.ts'
import { normalizeTaskWorkspaceBinding } from '../bindings-file.ts'
import { newTask, openTaskScreen } from '../testing/task-screen.ts'

/** A screen whose task has a worktree in the user's own checkout. */
async function openReadyScreen() {
  const task = newTask()
  const screen = openTaskScreen(task)
  screen.selectDirectory.mockResolvedValue(screen.checkout)
  await screen.setup.setupTaskWorkspace('existing-repo')
  const binding = () => screen.bindings.get(task.id)!
  return { ...screen, task, binding }
}

test('two set-ups run at once, and each ends at its own task whatever is on the screen', async () => {
  const [task, other] = [newTask(), newTask()]
  const { setup, bindings, messages, ...screen } = openTaskScreen(task)
  const folder = emptyFolder()
  screen.selectDirectory.mockResolvedValueOnce(folder).mockResolvedValueOnce(screen.checkout)

  const first = setup.setupTaskWorkspace('managed-clone')
  await vi.waitUntil(() => setup.currentSetupSteps().length > 1, { interval: 1 })
  expect(setup.showSetupProgress()).toBe(true)
  screen.showTask(other)
  expect(setup.isWorkspaceBusy()).toBe(false)
  expect(setup.currentSetupSteps()).toEqual([])
  const second = setup.setupTaskWorkspace('existing-repo')
  await Promise.all([first, second])

  for (const { id, workingBranch } of [task, other])
    expect(git(bindings.get(id)!.worktreePath!, 'branch', '--show-current')).toBe(workingBranch)
  expect(messages.find(({ taskId }) => taskId === task.id)?.text).toContain(`Dir: ${folder}`)
  expect(setup.setupRunning()).toBe(false)
  screen.showTask(task)
  expect(setup.currentWorkspaceStatus()).toBe('ready')
  expect(setup.showSetupPrompt()).toBe(false)
})

test('a set-up goes on while its screen is closed', async () => {
  const { setup, close, reopen, bindings, ...screen } = openTaskScreen()
  screen.selectDirectory.mockResolvedValue(emptyFolder())
  const ended = setup.setupTaskWorkspace('managed-clone')
  await vi.waitUntil(() => setup.isCurrentTaskSetupRunning())
  close()
  const again = reopen().setup
  expect(again.showSetupProgress()).toBe(true)
  await ended
  expect(again.currentWorkspaceStatus()).toBe('ready')
  expect(Object.values(bindings.all())).toHaveLength(1)
})

test('a cancel counts from the first moment, and one that comes too late changes nothing', async () => {
  const { setup, bindings, ...screen } = openTaskScreen()
  screen.selectDirectory.mockResolvedValue(emptyFolder())
  const cancelled = setup.setupTaskWorkspace('managed-clone')
  await vi.waitUntil(() => setup.isCurrentTaskSetupRunning(), { interval: 0 })
  setup.cancelSetup()
  await cancelled
  expect(setup.currentSetupError()).toBe('Workspace setup cancelled.')
  expect(bindings.all()).toEqual({})

  await setup.setupTaskWorkspace('managed-clone')
  setup.cancelSetup()
  expect(setup.currentWorkspaceStatus()).toBe('ready')
})

test('what ends after its user has signed out reaches nobody', async () => {
  const { setup, bindings, messages, reopen, ...screen } = openTaskScreen()
  screen.selectDirectory.mockResolvedValue(emptyFolder())
  const ended = setup.setupTaskWorkspace('managed-clone')
  await vi.waitUntil(() => setup.isCurrentTaskSetupRunning())
  await screen.bridge.work.end()
  await ended
  expect(bindings.all()).toEqual({})
  expect(messages).toEqual([])
  expect(reopen().setup.setupRunning()).toBe(false)
})

test('a lost worktree is noticed, and its repair leaves the agent what it may do', async () => {
  const { setup, task, binding, showTask, onSetWorkspaceBinding, messages, ...screen } =
    await openReadyScreen()
  const { worktreePath } = binding()
  screen.bindings.set(task.id, { ...binding(), permissionMode: 'auto', updatedAt: 'chosen' })
  rmSync(worktreePath!, { recursive: true })
  await vi.waitUntil(() => setup.currentSetupError())
  expect(setup.currentSetupError()).toBe('Task worktree does not exist.')
  expect(binding().setupStatus).toBe('broken')
  expect(setup.showRepairWorkspace()).toBe(true)

  screen.selectDirectory.mockClear()
  await setup.repairWorkspace()
  expect(existsSync(worktreePath!)).toBe(true)
  expect(binding()).toMatchObject({ setupStatus: 'ready', permissionMode: 'auto', worktreePath })
  expect(screen.selectDirectory).not.toHaveBeenCalled()

  messages.length = 0
  await setup.repairWorkspace()
  expect(messages).toEqual([{ taskId: task.id, text: `Workspace repaired.\nDir: ${worktreePath}` }])
})

test.each(['existing-repo', 'managed-clone'])(
  'the repair of a task whose first set-up was left goes on with its choice: %s',
  async (setupMode) => {
    const { setup, task, binding, ...screen } = await openReadyScreen()
    const folder = emptyFolder()
    const gitStorePath = setupMode === 'existing-repo' ? `${screen.checkout}/.git` : folder
    const left = normalizeTaskWorkspaceBinding({
      ...binding(),
      repoPath: '',
      worktreePath: '',
      gitStorePath,
      setupStatus: 'cancelled',
    })!
    const next = newTask()
    screen.bindings.set(next.id, { ...left, taskId: next.id, updatedAt: 'left' })
    screen.showTask(next)
    screen.selectDirectory.mockClear()
    await setup.repairWorkspace()
    expect(screen.bindings.get(next.id)!.worktreePath).toContain(
      setupMode === 'existing-repo' ? screen.checkout : folder,
    )
    expect(screen.selectDirectory).not.toHaveBeenCalled()
  },
)

test('a validation that ends too late changes nothing and leaves nothing busy', async () => {
  const { setup, task, binding, showTask, onSetWorkspaceBinding, ...screen } = await openReadyScreen()
  const before = binding()
  rmSync(before.worktreePath!, { recursive: true })
  onSetWorkspaceBinding.mockClear()
  const repair = setup.repairWorkspace()
  expect(setup.isCurrentTaskValidating()).toBe(true)
  showTask(newTask())
  await repair
  showTask(task)
  expect(setup.isWorkspaceBusy()).toBe(false)
  expect(onSetWorkspaceBinding).not.toHaveBeenCalled()

  const second = setup.repairWorkspace()
  screen.bindings.set(task.id, { ...before, codexThreadId: 'thread', updatedAt: 'later' })
  await second
  expect(binding()).toMatchObject({ setupStatus: 'ready', codexThreadId: 'thread' })
})

test('a worktree in which an agent works is looked at when it has ended', async () => {
  const { setup, task, binding, setWorking, workspace, ...screen } = await openReadyScreen()
  const { worktreePath } = binding()
  const validate = vi.spyOn(workspace, 'validateTask')
  setWorking(true)
  git(worktreePath!, 'checkout', '-q', '--detach')
  screen.bindings.set(task.id, { ...binding(), codexThreadId: 'thread', updatedAt: 'started' })
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect(validate).not.toHaveBeenCalled()
  git(worktreePath!, 'checkout', '-q', task.workingBranch)
  setWorking(false)
  await vi.waitUntil(() => validate.mock.settledResults.length === 1)
  expect(binding()).toMatchObject({ setupStatus: 'ready', updatedAt: 'started' })
  expect(setup.currentWorkspaceStatus()).toBe('ready')
})

test('a workspace is validated again after five minutes, not at every look', async () => {
  const { task, showTask, workspace } = await openReadyScreen()
  const validate = vi.spyOn(workspace, 'validateTask')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: Date.now() })
  const look = async () => {
    showTask(newTask())
    showTask(task)
    await vi.advanceTimersByTimeAsync(400)
  }
  try {
    await look()
    expect(validate).not.toHaveBeenCalled()
    vi.setSystemTime(Date.now() + 5 * 60_000)
    await look()
    expect(validate).toHaveBeenCalledOnce()
  } finally {
    vi.useRealTimers()
  }
})

test('without a folder nothing happens, and a failed set-up says why until the workspace is reset', async () => {
  const { setup, selectDirectory, ...screen } = openTaskScreen()
  await setup.setupTaskWorkspace('managed-clone')
  expect(setup.currentWorkspaceStatus()).toBe('idle')
  selectDirectory.mockResolvedValue(emptyFolder())
  await setup.setupTaskWorkspace('existing-repo')
  expect(setup.currentSetupError()).not.toBe('')
  expect(setup.showWorkspaceReset()).toBe(true)
  setup.resetTaskWorkspace()
  expect([setup.currentSetupError(), setup.setupOpen()]).toEqual(['', true])
  expect(screen.bindings.all()).toEqual({})
})
