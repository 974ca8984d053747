import type { Task } from '@quillmere/domain/cloud-records'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type {
  SetupStep,
  TaskWorkspaceBinding,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
} from '@quillmere/domain/workspace-records'
import { type Accessor, createSignal, onCleanup, untrack } from 'solid-js'
import type { DesktopBridge } from '../../../bridge/contract.ts'
import { followSignIn } from '../../cloud/account.ts'
import { getBridge } from '../../lib/bridge.ts'
import { messageOf } from '../../lib/log.ts'
import { logWorkspaceEvent } from '../log.ts'
import { idle, newStep, openSetupDisplays, type SetupDisplay, type WorkspaceSetupStatus } from './display.ts'
import { formatWorkspaceSetupHistory } from './history.ts'
import {
  chooseRepository,
  describeWorkspace,
  keepChoices,
  unfinishedMode,
  type WorkspaceSetupMode,
} from './input.ts'
import { startSetupJob } from './job.ts'
import { createWorkspaceValidation } from './validation.ts'

export interface WorkspaceSetupInputs {
  /** The task on the screen. */
  task: Accessor<Task | undefined>
  projectId: Accessor<string>
  projectName: Accessor<string>
  projectRepository: Accessor<string>
  workflowId: Accessor<string>
  /** What the task branch is made from. */
  targetBranch: Accessor<string>
  binding: Accessor<TaskWorkspaceBinding | undefined>
  gitUserName: Accessor<string>
  gitUserEmail: Accessor<string>
  model: Accessor<string>
  thinkingLevel: Accessor<string>
  isTaskReadOnly: Accessor<boolean>
  isReady: Accessor<boolean>
  isWorking: Accessor<boolean>
  isGitBusy: Accessor<boolean>
  onSetWorkspaceBinding: (binding: TaskWorkspaceBinding) => void
  onResetTaskWorkspace: (reset: { taskId: string; projectId: string; resetProject: boolean }) => void
  onWorkspaceSetupMessage: (taskId: string, text: string) => void
  onRefreshGitInfo: () => void
}

const busyStatuses: readonly WorkspaceSetupStatus[] = [
  'validating',
  'cloning',
  'fetching',
  'creating-worktree',
]
const MAX_STEPS = 80
/** Of a workspace whose folder is there without its repository; a fresh clone mends it. */
const missingRepository = 'Selected directory is not a git working repository.'

export type WorkspaceSetupController = ReturnType<typeof createWorkspaceSetupController>

/** Gives the shown task its worktree, watches over it and mends it. What runs belongs to its task, whatever the
 * user looks at meanwhile. */
export function createWorkspaceSetupController(input: WorkspaceSetupInputs) {
  const displays = openSetupDisplays()
  /** The task that the user sets up by hand: what is chosen there is not meant for the next one. */
  const [openTask, setOpenTask] = createSignal('')
  const setupOpen = () => openTask() !== '' && openTask() === input.task()?.id
  const setSetupOpen = (open: boolean) => void setOpenTask((open && untrack(input.task)?.id) || '')
  let isChoosing = false
  let isMounted = true
  onCleanup(() => {
    isMounted = false
  })

  const validation = createWorkspaceValidation({
    task: input.task,
    binding: input.binding,
    repositoryUrl: input.projectRepository,
    targetBranch: input.targetBranch,
    isOccupied: () => input.isWorking() || input.isGitBusy(),
    displays,
    onSetWorkspaceBinding: (binding) => input.onSetWorkspaceBinding(binding),
  })

  const display = () => displays.get(input.task()?.id ?? '') ?? idle
  const isCurrentTaskSetupRunning = () => Boolean(display().job)
  const isWorkspaceBusy = () => isCurrentTaskSetupRunning() || busyStatuses.includes(display().status)
  const needsWorkspace = () => !input.isTaskReadOnly() && !input.isReady() && !isWorkspaceBusy()
  const isBindingBroken = () => ['broken', 'error'].includes(input.binding()?.setupStatus ?? '')

  const show = (taskId: string, change: Partial<SetupDisplay>) =>
    displays.update(taskId, (shown = idle) => ({ ...shown, ...change }))

  async function setupTaskWorkspace(mode: WorkspaceSetupMode): Promise<void> {
    const task = untrack(input.task)
    if (!task || isChoosing || untrack(isCurrentTaskSetupRunning)) return
    const binding = untrack(input.binding)
    const details = { taskId: task.id, projectId: untrack(input.projectId), mode }
    logWorkspaceEvent('info', 'setup_requested', {
      ...details,
      hasTaskBinding: Boolean(binding),
      locationKind: normalizeWorkspaceLocation(binding?.location).kind,
    })
    const bridge = getBridge()
    if (!bridge) {
      logWorkspaceEvent('error', 'setup_unavailable', details)
      return show(task.id, { error: 'Workspace setup is available only inside the desktop runtime.' })
    }
    // Read now: while the user chooses a folder, another task may come on the screen.
    const wishes = untrack(() => describeWorkspace(input, task, binding))
    const stillSignedIn = followSignIn()
    displays.delete(task.id)
    isChoosing = true
    const repository = await chooseRepository(bridge, mode, binding)
      .catch((error) => show(task.id, { error: messageOf(error) }))
      .finally(() => {
        isChoosing = false
      })
    if (repository && stillSignedIn()) await runSetup(bridge, { ...wishes, ...repository }, binding)
    else logWorkspaceEvent('info', 'setup_cancelled_before_start', details)
  }

  async function runSetup(
    bridge: DesktopBridge,
    request: WorkspaceSetupInput,
    before: TaskWorkspaceBinding | undefined,
  ): Promise<void> {
    const { taskId } = request
    const { gitUserName, gitUserEmail, selection, ...details } = request
    logWorkspaceEvent('info', 'setup_input_ready', details)
    const stillSignedIn = followSignIn()
    setSetupOpen(false)
    const job = startSetupJob(bridge, request, (step) => {
      if (!stillSignedIn()) return
      const steps = [...(untrack(() => displays.get(taskId))?.steps ?? []), step].slice(-MAX_STEPS)
      show(taskId, { status: step.status, steps })
    })
    const steps = [newStep('Preparing project workspace...')]
    displays.set(taskId, { status: 'validating', steps, error: '', job })
    const result = await job.result
    if (stillSignedIn()) applySetupResult(taskId, result, before)
  }

  function applySetupResult(
    taskId: string,
    { ok, taskBinding, steps, error }: WorkspaceSetupResult,
    before: TaskWorkspaceBinding | undefined,
  ): void {
    const details = { taskId, ok, stepCount: steps.length, error, worktreePath: taskBinding?.worktreePath }
    if (!ok || !taskBinding) {
      logWorkspaceEvent('error', 'setup_result_applied', details)
      displays.set(taskId, { status: 'broken', steps, error: error || 'Workspace setup failed.' })
      return
    }
    logWorkspaceEvent('info', 'setup_result_applied', details)
    const shown = isMounted ? untrack(input.binding) : undefined
    const binding = keepChoices(taskBinding, shown?.taskId === taskId ? shown : before)
    displays.set(taskId, { ...idle, status: 'ready' })
    validation.markValidationFresh(binding)
    input.onWorkspaceSetupMessage(taskId, formatWorkspaceSetupHistory(steps, binding.worktreePath ?? ''))
    input.onSetWorkspaceBinding(binding)
  }

  async function repairWorkspace(): Promise<void> {
    const task = untrack(input.task)
    const isBlocked = () =>
      input.isTaskReadOnly() || isWorkspaceBusy() || input.isWorking() || input.isGitBusy()
    if (!task || untrack(isBlocked)) return
    const binding = untrack(input.binding)
    logWorkspaceEvent('info', 'repair_requested', {
      taskId: task.id,
      projectId: untrack(input.projectId),
      hasTaskBinding: Boolean(binding),
      setupStatus: binding?.setupStatus,
      worktreePath: binding?.worktreePath,
      locationKind: normalizeWorkspaceLocation(binding?.location).kind,
    })
    if (!binding) return setupTaskWorkspace('managed-clone')
    const unfinished = unfinishedMode(binding)
    if (unfinished) return setupTaskWorkspace(unfinished)

    const validated = await validation.validate({ silent: false })
    if (validated.outcome === 'failed')
      return setupTaskWorkspace(validated.error === missingRepository ? 'managed-clone' : 'existing-repo')
    if (validated.outcome === 'stale') return
    input.onWorkspaceSetupMessage(task.id, `Workspace repaired.\nDir: ${validated.binding.worktreePath}`)
    input.onRefreshGitInfo()
  }

  function resetTaskWorkspace(): void {
    const task = untrack(input.task)
    if (!task || untrack(isCurrentTaskSetupRunning)) return
    const reset = { taskId: task.id, projectId: untrack(input.projectId), resetProject: false }
    const hasTaskBinding = Boolean(untrack(input.binding))
    logWorkspaceEvent('warn', 'reset_requested', { ...reset, hasTaskBinding })
    input.onResetTaskWorkspace(reset)
    displays.delete(task.id)
    setSetupOpen(true)
  }

  function cancelSetup(): void {
    const { job } = untrack(display)
    if (!job) return
    logWorkspaceEvent('warn', 'setup_cancel_requested', { taskId: untrack(input.task)?.id })
    job.cancel()
  }

  return {
    setupOpen,
    setSetupOpen,
    currentSetupError: () => display().error,
    currentSetupSteps: (): readonly SetupStep[] => display().steps,
    currentWorkspaceStatus: () => display().status,
    /** Of any task. */
    setupRunning: () => Object.values(displays.all()).some(({ job }) => job),
    isCurrentTaskSetupRunning,
    isCurrentTaskValidating: () => display().status === 'validating' && !isCurrentTaskSetupRunning(),
    isWorkspaceBusy,
    showSetupPrompt: needsWorkspace,
    showWorkspaceReset: () =>
      Boolean(input.task()) &&
      !input.isTaskReadOnly() &&
      (display().status === 'broken' || display().error !== '' || isBindingBroken()),
    showRepairWorkspace: () => Boolean(input.task()) && needsWorkspace(),
    showSetupProgress: () => Boolean(input.task()) && display().steps.length > 0 && isWorkspaceBusy(),
    setupTaskWorkspace,
    repairWorkspace,
    resetTaskWorkspace,
    cancelSetup,
  }
}
