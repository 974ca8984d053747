/** The Git operations that a user can start on a task, with the texts for its conversation. */

interface Action {
  /** True if the operation changes the worktree. Nothing else may use the worktree meanwhile. */
  changesTree: boolean
  title: string
  /** Shown while the operation runs. */
  summary: string
  /** Shown if the operation was not completed. */
  stopped: string
  /** Shown if the operation failed without an error message. */
  error: string
  /** Name of the operation, for the message "… is available only inside the desktop runtime." */
  name: string
}

export const taskOperationActions = {
  rebase: {
    changesTree: true,
    title: 'Rebase',
    summary: 'Rebasing the task branch.',
    stopped: 'The Git operation stopped before completion.',
    error: 'Sync failed.',
    name: 'Rebase',
  },
  sync: {
    changesTree: true,
    title: 'Sync & Push',
    summary: 'Rebasing the task branch and pushing it to the tracking branch.',
    stopped: 'The Git operation stopped before completion.',
    error: 'Sync failed.',
    name: 'Sync & Push',
  },
  'force-push': {
    changesTree: true,
    title: 'Force Push',
    summary: 'Overwriting the selected remote branch with the current task HEAD using lease protection.',
    stopped: 'The remote branch was not overwritten.',
    error: 'Force Push failed.',
    name: 'Force Push',
  },
  replace: {
    changesTree: true,
    title: 'Replace Branch',
    summary: 'Replacing the task branch content while preserving its branch name.',
    stopped: 'The task branch was not replaced.',
    error: 'Replace Branch failed.',
    name: 'Replace Branch',
  },
  abort: {
    changesTree: true,
    title: 'Abort Git Operation',
    summary: 'Stopping the current Git operation and restoring the task branch.',
    stopped: 'Git operation could not be aborted.',
    error: 'Unable to abort Git operation.',
    name: 'Abort Git operation',
  },
  commit: {
    changesTree: true,
    title: 'Commit',
    summary: 'Preparing changes and generating a commit message.',
    stopped: 'No commit was created.',
    error: 'Commit failed.',
    name: 'Commit',
  },
  reset: {
    changesTree: true,
    title: 'Reset Changes',
    summary: 'Discarding uncommitted changes from the task branch.',
    stopped: 'Changes could not be reset.',
    error: 'Reset failed.',
    name: 'Reset',
  },
  fetch: {
    changesTree: false,
    title: 'Fetch Remote Branches',
    summary: 'Refreshing remote branch information from origin.',
    stopped: 'Remote branch information could not be refreshed.',
    error: 'Fetch failed.',
    name: 'Fetch',
  },
  repair: {
    changesTree: true,
    title: 'Repair',
    summary: 'Bringing the worktree back to the task branch.',
    stopped: 'The worktree is not back on the task branch.',
    error: 'Repair failed.',
    name: 'Repair',
  },
} satisfies Record<string, Action>
export type TaskOperationAction = keyof typeof taskOperationActions

export const operationStepLevels = ['info', 'success', 'error'] as const

interface TaskOperationStep {
  level: (typeof operationStepLevels)[number]
  message: string
  at?: string
}

/** Names of the statuses, as the conversation shows them. */
export const taskOperationStatuses = {
  running: 'Running',
  success: 'Completed',
  failed: 'Failed',
  blocked: 'Blocked',
  cancelled: 'Cancelled',
}
type TaskOperationStatus = keyof typeof taskOperationStatuses

/** A Git operation on a task. Two records with the same `operationId` are two states of one operation. */
export interface TaskOperation {
  operationId: string
  domain: 'git'
  action: TaskOperationAction
  status: TaskOperationStatus
  title: string
  steps: TaskOperationStep[]
  startedAt: string
  completedAt?: string
  summary?: string
  /** The remote branch as "origin/<branch>". */
  targetBranch?: string
  sourceBranch?: string
  commitHash?: string
  filesChanged?: number
  backupRef?: string
  pullRequestUrl?: string
  error?: string
}
