import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { GitOperationState, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createMemo, createSignal } from 'solid-js'
import { getBranchDiffKind } from '../../tasks/rules.ts'
import { t } from '../../text/t.ts'
import { createGitSyncController } from '../git-sync/controller.ts'
import { createWorkspaceSetupController, type WorkspaceSetupController } from '../setup/controller.ts'
import type { TaskWorkspaceProps } from './props.ts'

/** What the shown task allows, and the two controllers that work on its worktree. */
export function createTaskWorkspaceState(props: TaskWorkspaceProps) {
  const task = () => props.task
  const binding = () => props.binding
  const gitInfo = () => props.gitInfo
  const targetBranch = () => props.targetBranch

  const hasWorktree = () => bindingWorktreePath(props.binding) !== ''
  const isTaskOwner = () => props.task?.ownerUserId === props.user.id
  const isTaskReadOnly = () => !isTaskOwner() || props.task?.status !== 'active'
  const isWorking = () => props.taskTurnPhase !== undefined
  // What lies inside a submodule can neither be committed here nor is it in anybody's way.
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
  /** Nobody may touch the task now, or somebody works on it already. */
  const occupied = () => isBusy() || props.prompts.queuedRequestPreviews(props.task?.id ?? '').length > 0
  /** What waits for the user can go to another model than the one that has failed. */
  const agentChoiceDisabled = () => (props.prompts.waitsForUser(props.task?.id ?? '') ? isBusy() : occupied())
  /** What waits for the user. While somebody works, a pause without conflicts is only a step on the way. */
  const pausedGitOperation = () =>
    hasGitOperationConflict() || !occupied() ? gitOperationState() : undefined
  /** Where the worktree stands, if that is on no branch. */
  const detachedAt = () => (occupied() ? undefined : props.gitInfo.detachedAt)
  /** Where a Sync & Push was to go that stopped at conflicts. */
  const stoppedPushTarget = () => (isReady() && !occupied() ? props.gitInfo.pushTarget : undefined)
  /** Where nothing is pushed before the user has said so. */
  const originMismatch = createMemo(() => (isTaskReadOnly() ? undefined : props.gitInfo.originMismatch))
  const baseQuickActionDisabled = () =>
    !hasWorktree() || occupied() || setup.isCurrentTaskSetupRunning() || hasGitOperationConflict()
  const readyQuickActionDisabled = () => props.taskContextPending || baseQuickActionDisabled() || !isReady()
  /** Why the quick actions are disabled, where only the user can change that. */
  const waitingPromptHint = () =>
    props.prompts.waitsForUser(props.task?.id ?? '') && !isBusy() ? t('promptWaits') : undefined
  const [fastModeEnabled, setFastModeEnabled] = createSignal(false)

  return {
    gitSync,
    setup,
    /** Only shows itself as yet: no agent knows of it. */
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
