import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { emptyFolder, git } from '../../../main/workspace/testing/repositories.ts'
import { normalizeTaskWorkspaceBinding } from '../bindings-file.ts'
import { newTask, openTaskScreen } from '../testing/task-screen.ts'

/** Opens the screen of a task. Its worktree belongs to a checkout of the user. */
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
  await vi.waitUntil(() => setup.isCurrentTaskSetupRunning(), { interval: 0 })
  expect(setup.showSetupProgress()).toBe(true)
  screen.showTask(other)
  expect(setup.isWorkspaceBusy()).toBe(false)
  expect(setup.currentSetupSteps()).toEqual([])
  const second = setup.setupTaskWorkspace('existing-repo')
  await Promise.all([first, second])

  for (const { id, workingBranch } of [task, other])
    expect(git(bindings.get(id)!.worktreePath!, 'branch', '--show-current')).toBe(workingBranch)
  expect(messages.find(({ taskId }) => taskId === task.id)?.text).toContain(`Dir: ${folder}`)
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
  expect(Object.values(bindings.all()).map(({ setupStatus }) => setupStatus)).toEqual(['cancelled'])
  expect(messages).toEqual([])
  expect(reopen().setup.isCurrentTaskSetupRunning()).toBe(false)
})

test('a repair outlasts the check that was due, however slow Git is', async () => {
  const { setup, task, binding, bindings, bridge } = await openReadyScreen()
  const { validateTask } = bridge.workspace
  bridge.workspace.validateTask = async (request) => {
    await new Promise((done) => setTimeout(done, 500))
    return validateTask(request)
  }
  rmSync(binding().worktreePath!, { recursive: true })
  bindings.set(task.id, { ...binding(), updatedAt: 'again' })
  await setup.repairWorkspace()
  expect(existsSync(binding().worktreePath!)).toBe(true)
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

test.each(['existing-repo', 'managed-clone'] as const)(
  'the repair of a task whose first set-up was left goes on where its user wanted it, also after a restart: %s',
  async (setupMode) => {
    const task = newTask()
    const { setup, ...screen } = openTaskScreen(task)
    const folder = setupMode === 'existing-repo' ? screen.checkout : emptyFolder()
    screen.selectDirectory.mockResolvedValueOnce(folder)
    const left = setup.setupTaskWorkspace(setupMode)
    await vi.waitUntil(() => setup.isCurrentTaskSetupRunning(), { interval: 0 })
    setup.cancelSetup()
    await left
    const stored = JSON.parse(JSON.stringify(screen.bindings.get(task.id)))
    screen.bindings.set(task.id, { ...normalizeTaskWorkspaceBinding(stored)!, permissionMode: 'auto' })
    expect([setup.showRepairWorkspace(), setup.showWorkspaceReset()]).toEqual([true, true])

    await setup.repairWorkspace()
    const binding = () => screen.bindings.get(task.id)!
    expect(binding().worktreePath).toContain(folder)
    expect(binding()).toMatchObject({ setupStatus: 'ready', permissionMode: 'auto' })
    expect(screen.selectDirectory).toHaveBeenCalledOnce()

    // A reset discards the folder, but keeps the agent's settings.
    setup.resetTaskWorkspace()
    expect([setup.currentSetupError(), setup.setupOpen()]).toEqual(['', true])
    const other = emptyFolder()
    screen.selectDirectory.mockResolvedValueOnce(other)
    await setup.setupTaskWorkspace('managed-clone')
    expect(binding().worktreePath).toContain(other)
    expect(binding().permissionMode).toBe('auto')
  },
)

test('a task from another machine gets its worktree where a new one would, and Repair asks as often as it takes', async () => {
  const task = newTask()
  const { setup, bindings, ...screen } = openTaskScreen(task)
  for (const _ of ['pressed', 'closed and pressed again']) {
    await setup.repairWorkspace()
    expect([setup.setupOpen(), screen.selectDirectory.mock.calls]).toEqual([true, []])
    setup.setSetupOpen(false)
  }
  screen.selectDirectory.mockResolvedValueOnce(screen.checkout)
  await setup.setupTaskWorkspace('managed-clone')
  expect(bindings.get(task.id)!.worktreePath).toBe(join(screen.checkout, '.worktrees', task.id))
})

test('the repair of a task whose checkout was renamed asks for the new place, and brings its work along', async () => {
  const { setup, binding, ...screen } = await openReadyScreen()
  writeFileSync(join(binding().worktreePath!, 'new.txt'), 'mine')
  const renamed = `${screen.checkout}-renamed`
  renameSync(screen.checkout, renamed)
  await setup.repairWorkspace()
  expect([setup.setupOpen(), setup.currentSetupError()]).toEqual([
    true,
    `No such directory: ${screen.checkout}`,
  ])
  screen.selectDirectory.mockResolvedValueOnce(renamed)
  await setup.setupTaskWorkspace('existing-repo')
  expect(binding()).toMatchObject({ setupStatus: 'ready' })
  expect(git(binding().worktreePath!, 'status', '--porcelain')).toBe('?? new.txt')
})

test('a Git that cannot tell changes nothing, and nobody has to repair anything when it can again', async () => {
  const { setup, binding, onRefreshGitInfo, ...screen } = await openReadyScreen()
  const settings = process.env.GIT_CONFIG_GLOBAL!
  const before = readFileSync(settings)
  writeFileSync(settings, '[user\n')
  screen.bindings.set(binding().taskId, { ...binding(), updatedAt: 'later' })
  await vi.waitUntil(() => setup.currentSetupError())
  expect(setup.currentSetupError()).toContain('bad config line 1')
  await setup.repairWorkspace()
  expect(binding().setupStatus).toBe('ready')
  expect(setup.showWorkspaceReset()).toBe(false)
  writeFileSync(settings, before)
  onRefreshGitInfo.mockClear()
  // The user has repaired the worktree and returns to the window. It is checked at once.
  window.dispatchEvent(new Event('focus'))
  await vi.waitUntil(() => setup.currentWorkspaceStatus() === 'ready', 4000)
  expect(onRefreshGitInfo).toHaveBeenCalledOnce()
})

test('a worktree that was put back is found in order by whoever comes back, and the reason for a failure stays', async () => {
  const { setup, binding, ...screen } = await openReadyScreen()
  const { worktreePath = '' } = binding()
  renameSync(worktreePath, `${worktreePath}.away`)
  screen.selectDirectory.mockResolvedValueOnce(emptyFolder())
  await setup.setupTaskWorkspace('existing-repo')
  const reason = setup.currentSetupError()
  expect(reason).toContain('not a git working repository')
  const validate = vi.spyOn(screen.workspace, 'validateTask')
  const comeBack = async () => {
    validate.mockClear()
    window.dispatchEvent(new Event('focus'))
    await vi.waitUntil(() => validate.mock.settledResults.length > 0)
  }
  await comeBack()
  expect([setup.currentWorkspaceStatus(), setup.currentSetupError()]).toEqual(['broken', reason])
  renameSync(`${worktreePath}.away`, worktreePath)
  await comeBack()
  await vi.waitUntil(() => setup.currentWorkspaceStatus() === 'ready')
  expect([binding().setupStatus, setup.currentSetupError()]).toEqual(['ready', ''])
})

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

test('without a folder nothing happens, and a failed set-up says why until the next one has begun', async () => {
  const { setup, selectDirectory } = openTaskScreen()
  await setup.setupTaskWorkspace('managed-clone')
  expect(setup.currentWorkspaceStatus()).toBe('idle')
  selectDirectory.mockResolvedValueOnce(emptyFolder())
  await setup.setupTaskWorkspace('existing-repo')
  const reason = setup.currentSetupError()
  expect(reason).not.toBe('')
  await setup.setupTaskWorkspace('managed-clone')
  expect(setup.currentSetupError()).toBe(reason)
})
