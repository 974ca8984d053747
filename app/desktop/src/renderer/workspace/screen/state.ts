import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { GitOperationState, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createMemo, createSignal } from 'solid-js'
import { getBranchDiffKind } from '../../tasks/rules.ts'
import { t } from '../../text/t.ts'
import { createGitSyncController } from '../git-sync/controller.ts'
import { createWorkspaceSetupController, type WorkspaceSetupController } from '../setup/controller.ts'
import type { TaskWorkspaceProps } from './props.ts'

/**
 * State of the task screen: what the shown task allows, and the controllers for Git operations and for the workspace
 * setup.
 */
export function createTaskWorkspaceState(props: TaskWorkspaceProps) {
  const task = () => props.task
  const binding = () => props.binding
  const gitInfo = () => props.gitInfo
  const targetBranch = () => props.targetBranch

  const hasWorktree = () => bindingWorktreePath(props.binding) !== ''
  const isTaskOwner = () => props.task?.ownerUserId === props.user.id
  const isTaskReadOnly = () => !isTaskOwner() || props.task?.status !== 'active'
  const isWorking = () => props.taskTurnPhase !== undefined
  // Changes inside a submodule cannot be committed here, and they do not block any operation.
  const hasGitChanges = () => props.gitInfo.changedFiles.some((file) => !file.isInsideSubmodule)
  const gitOperationState = (): GitOperationState | undefined => props.gitInfo.operationState
  const hasGitOperationConflict = () => Boolean(gitOperationState()?.conflictedFiles.length)

  const gitSync = createGitSyncController({
    task,
    binding,
    gitInfo,
    targetBranch,
    repositoryUrl: () => props.project.repositoryUrl,
    isTaskReadOnly,
    isWorking,
    hasGitChanges,
    gitOperationState,
    onUpsertTaskOperation: props.prompts.upsertTaskOperation,
    commitWriter: (of) => props.commitWriter(of),
  })
  const isReady = (): boolean =>
    !isTaskReadOnly() &&
    props.binding?.setupStatus === 'ready' &&
    hasWorktree() &&
    setup.currentWorkspaceStatus() !== 'broken' &&
    !setup.isCurrentTaskSetupRunning()
  const setup: WorkspaceSetupController = createWorkspaceSetupController({
    task,
    binding,
    targetBranch,
    project: () => props.project,
    workflowId: () => props.workflowId,
    user: () => props.user,
    isTaskReadOnly,
    isReady,
    isWorking,
    isGitBusy: gitSync.syncMergeBusy,
    onSetWorkspaceBinding: (next: TaskWorkspaceBinding) => props.onSetWorkspaceBinding(next),
    onResetTaskWorkspace: (reset) => props.onResetTaskWorkspace(reset),
    onWorkspaceSetupMessage: props.prompts.appendWorkspaceSetupMessage,
    onRefreshGitInfo: () => props.onRefreshGitInfo(),
  })

  const isBusy = () => isTaskReadOnly() || isWorking() || gitSync.syncMergeBusy()
  /** True if the task is read-only, or if something is running or queued for it. */
  const occupied = () => isBusy() || props.prompts.queuedRequestPreviews(props.task?.id ?? '').length > 0
  /** If queued prompts wait for the user, they can be sent to another model than the one that failed. */
  const agentChoiceDisabled = () => (props.prompts.waitsForUser(props.task?.id ?? '') ? isBusy() : occupied())
  /**
   * Returns the paused Git operation that the user has to continue. While something is running, a pause without
   * conflicts is only an intermediate step.
   */
  const pausedGitOperation = () =>
    hasGitOperationConflict() || !occupied() ? gitOperationState() : undefined
  /** The commit that is checked out, if HEAD is detached. */
  const detachedAt = () => (occupied() ? undefined : props.gitInfo.detachedAt)
  /** Target of a Sync & Push that stopped at conflicts. */
  const stoppedPushTarget = () => (isReady() && !occupied() ? props.gitInfo.pushTarget : undefined)
  /** Set if origin is not the project's repository. Nothing is pushed there until the user has confirmed it. */
  const originMismatch = createMemo(() => (isTaskReadOnly() ? undefined : props.gitInfo.originMismatch))
  const baseQuickActionDisabled = () =>
    !hasWorktree() || occupied() || setup.isCurrentTaskSetupRunning() || hasGitOperationConflict()
  const readyQuickActionDisabled = () => props.taskContextPending || baseQuickActionDisabled() || !isReady()
  /** Says why the quick actions are disabled, if only the user can change that. */
  const waitingPromptHint = () =>
    props.prompts.waitsForUser(props.task?.id ?? '') && !isBusy() ? t('promptWaits') : undefined
  const [fastModeEnabled, setFastModeEnabled] = createSignal(false)

  return {
    gitSync,
    setup,
    /** Only changes the switch itself so far: no agent uses this setting. */
    fastModeEnabled,
    setFastModeEnabled,
    isTaskReadOnly,
    hasWorktree,
    isExternalViewer: () => Boolean(props.task) && !isTaskOwner(),
    isReady,
    isWorking,
    hasGitChanges,
    gitOperationState,
    hasGitOperationConflict,
    pausedGitOperation,
    detachedAt,
    stoppedPushTarget,
    originMismatch,
    occupied,
    agentChoiceDisabled,
    baseQuickActionDisabled,
    readyQuickActionDisabled,
    waitingPromptHint,
    branchDiffKind: createMemo(() => getBranchDiffKind(props.gitInfo)),
    taskOwnerLabel: () => props.task?.ownerEmail || props.task?.owner || 'Unknown user',
    workDir: () => props.binding?.worktreePath || props.task?.worktreePath || props.binding?.repoPath || '',
    currentBranch: () =>
      props.binding?.workingBranch || props.gitInfo.workingBranch || props.task?.workingBranch || '',
  }
}

export type TaskWorkspaceState = ReturnType<typeof createTaskWorkspaceState>
