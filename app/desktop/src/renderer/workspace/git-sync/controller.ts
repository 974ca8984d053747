import type { Task, TaskOperation } from '@quillmere/domain/cloud-records'
import { gitOperationLabel } from '@quillmere/domain/git-operation'
import type {
  GitOperationState,
  TaskGitInfo,
  TaskWorkspaceBinding,
} from '@quillmere/domain/workspace-records'
import { type Accessor, untrack } from 'solid-js'
import { t } from '../../text/t.ts'
import type { CommitMessageResult } from '../commit-message.ts'
import { createBranchRuns } from './branch-runs.ts'
import { createBranchDialog } from './dialog.ts'
import type { BranchActionMode, GitRun } from './operations.ts'
import { type GitSubject, gitRuns, recordBlockedRun } from './run.ts'
import { createWorktreeRuns } from './worktree-runs.ts'

export interface GitSyncControllerInput {
  /** The task on the screen. */
  task: Accessor<Task | undefined>
  binding: Accessor<TaskWorkspaceBinding | undefined>
  gitInfo: Accessor<TaskGitInfo>
  /** What the task branch was made from. */
  targetBranch: Accessor<string>
  isTaskReadOnly: Accessor<boolean>
  isWorking: Accessor<boolean>
  hasGitChanges: Accessor<boolean>
  gitOperationState: Accessor<GitOperationState | undefined>
  onUpsertTaskOperation: (taskId: string, operation: TaskOperation) => void
  onUpdateTrackingBranch: (task: Task, trackingBranch: string) => Promise<Task>
  onSetWorkspaceBinding: (binding: TaskWorkspaceBinding, options?: { refreshGitInfo?: boolean }) => void
  onRefreshGitInfo: (request: GitSubject) => void
  /** The binding is the one that is committed; the user may look at another task by now. */
  onGenerateCommitMessage: (request: {
    binding: TaskWorkspaceBinding
    diffSummary: string
    fallback: string
  }) => Promise<CommitMessageResult>
}

const branchModes: readonly (GitRun | undefined)[] = ['rebase', 'merge', 'force-push', 'replace']

export type GitSyncController = ReturnType<typeof createGitSyncController>

/** Every Git operation that the user starts on the shown task's branch. It works on that task to its end, whatever
 * is on the screen meanwhile. */
export function createGitSyncController(input: GitSyncControllerInput) {
  const { syncBranch, forcePush, replaceBranch } = createBranchRuns(input)
  const { commit, reset, fetch, abort } = createWorktreeRuns(input)

  const taskId = () => input.task()?.id ?? ''
  const running = () => gitRuns.get(taskId())
  const runningMode = () => (branchModes.includes(running()) ? (running() as BranchActionMode) : undefined)
  const syncMergeRunning = () => runningMode() !== undefined || running() === 'abort'

  const branchDialog = createBranchDialog({
    ...input,
    isRunning: syncMergeRunning,
    isFetching: () => running() === 'fetch',
  })
  const { dialog, setDialog } = branchDialog
  const syncMergeOpenForCurrentTask = () => dialog.taskId !== '' && dialog.taskId === taskId()

  /** Nothing when the shown task's branch must not be touched now. */
  const subjectForRun = (): GitSubject | undefined =>
    untrack(() => {
      const [task, binding] = [input.task(), input.binding()]
      const isBlocked = input.isTaskReadOnly() || input.isWorking() || running()
      return task && binding && !isBlocked ? { task, binding } : undefined
    })

  async function openSyncMergeDialog(mode: BranchActionMode): Promise<void> {
    const subject = subjectForRun()
    if (!subject) return
    if (!untrack(input.hasGitChanges)) return branchDialog.open(mode, subject.binding)
    const reason = t(
      mode === 'replace' ? 'replaceBranchLocalChangesBlocked' : 'rebaseSyncLocalChangesBlocked',
    )
    window.alert(reason)
    recordBlockedRun(mode, subject.binding, reason, input)
  }

  /** What the dialog was opened for. */
  async function runSyncMerge(): Promise<void> {
    const subject = subjectForRun()
    const { mode, target } = dialog
    if (!subject || !target || !untrack(syncMergeOpenForCurrentTask)) return
    if (mode === 'force-push' && branchDialog.isTargetMissing())
      return setDialog({ error: t('forcePushTargetMissing') })
    if (!branchDialog.isConfirmed()) return setDialog({ error: t('forcePushConfirmationRequired') })
    if (mode === 'replace' && !window.confirm(t('replaceBranchConfirm', { branch: target }))) return
    branchDialog.close()
    if (mode === 'force-push') return forcePush(subject, target)
    if (mode === 'replace') return replaceBranch(subject, target)
    return syncBranch(subject, target, mode)
  }

  async function abortCurrentGitOperation(): Promise<void> {
    const subject = subjectForRun()
    const state = untrack(input.gitOperationState)
    if (!subject || !state) return
    const operation = gitOperationLabel(state.kind)
    if (window.confirm(t('abortGitOperationConfirm', { operation }))) await abort(subject, state)
  }

  async function runCommit(): Promise<void> {
    const subject = subjectForRun()
    if (subject) await commit(subject)
  }

  async function runResetChanges(): Promise<void> {
    const subject = subjectForRun()
    if (!subject || !untrack(input.hasGitChanges)) return
    const { changedFiles } = untrack(input.gitInfo)
    if (window.confirm(t('resetChangesConfirm'))) await reset(subject, changedFiles.length)
  }

  async function runFetchRemoteBranches(): Promise<void> {
    const subject = subjectForRun()
    if (subject) await fetch(subject)
  }

  return {
    syncMergeOpen: () => dialog.taskId !== '',
    syncMergeRunning,
    commitRunning: () => running() === 'commit',
    resetRunning: () => running() === 'reset',
    fetchRunning: () => running() === 'fetch',
    /** Any of them. */
    syncMergeBusy: () => running() !== undefined,
    syncMergeOpenForCurrentTask,
    syncBlockedByLocalChanges: input.hasGitChanges,
    /** Of the operation that runs, else of the dialog. */
    syncMergeMode: () => runningMode() ?? dialog.mode,
    syncMergeError: () => dialog.error,
    syncMergeComparison: () => dialog.comparison,
    /** Empty until the remote branches have been listed. */
    syncMergeTarget: () => dialog.target,
    syncMergeTargetMissing: branchDialog.isTargetMissing,
    syncMergeAlternateTarget: () => dialog.alternateTarget,
    syncMergeTargetKind: () => dialog.targetKind,
    /** The tracking branch; may be empty. */
    syncMergeCurrentRemoteBranch: branchDialog.tracking,
    syncMergeComparisonLabel: branchDialog.comparisonLabel,
    syncMergeBranchListOpen: () => dialog.isListOpen,
    syncMergeBranchActiveIndex: branchDialog.activeIndex,
    setSyncMergeBranchActiveIndex: (activeIndex: number) => setDialog({ activeIndex }),
    syncMergeBranchInputValue: branchDialog.inputValue,
    syncMergeBranchOptions: branchDialog.branchOptions,
    filteredSyncMergeBranches: () => branchDialog.branchOptions().map(({ branch }) => branch),
    forcePushConfirmation: () => dialog.confirmation,
    setForcePushConfirmation: (confirmation: string) => setDialog({ confirmation }),
    forcePushConfirmationValid: branchDialog.isConfirmed,
    openSyncMergeDialog,
    closeSyncMergeDialog: branchDialog.close,
    openSyncMergeBranchPicker: branchDialog.openList,
    closeSyncMergeBranchPicker: branchDialog.closeList,
    selectSyncMergeBranch: branchDialog.selectBranch,
    selectSyncMergeCurrentBranch: branchDialog.selectTracking,
    selectSyncMergeAlternateTarget: branchDialog.selectAlternate,
    handleSyncMergeBranchInput: branchDialog.handleInput,
    handleSyncMergeBranchKeyDown: branchDialog.handleKey,
    runSyncMerge,
    abortCurrentGitOperation,
    runCommit,
    runResetChanges,
    runFetchRemoteBranches,
  }
}
