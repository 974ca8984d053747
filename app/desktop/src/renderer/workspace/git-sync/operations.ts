import type { TaskOperation, TaskOperationAction, TaskOperationStep } from '@quillmere/domain/cloud-records'
import type { GitOperationResult, GitOperationState, SetupStep } from '@quillmere/domain/workspace-records'

/** "merge" rebases and pushes; it is shown as "Sync & Push". */
export type BranchActionMode = 'rebase' | 'merge' | 'force-push' | 'replace'
export type GitRun = BranchActionMode | 'abort' | 'commit' | 'reset' | 'fetch'

interface GitRunTexts {
  action: TaskOperationAction
  title: string
  /** While it runs. */
  summary: string
  /** When it could not be done. */
  stopped: string
  /** When the failure says nothing of its own. */
  error: string
  /** As "… is available only inside the desktop runtime." names it. */
  name: string
}

export const gitRunTexts: Record<GitRun, GitRunTexts> = {
  rebase: {
    action: 'rebase',
    title: 'Rebase',
    summary: 'Rebasing the task branch.',
    stopped: 'The Git operation stopped before completion.',
    error: 'Sync failed.',
    name: 'Rebase',
  },
  merge: {
    action: 'sync',
    title: 'Sync & Push',
    summary: 'Rebasing the task branch and pushing it to the tracking branch.',
    stopped: 'The Git operation stopped before completion.',
    error: 'Sync failed.',
    name: 'Sync & Push',
  },
  'force-push': {
    action: 'force-push',
    title: 'Force Push',
    summary: 'Overwriting the selected remote branch with the current task HEAD using lease protection.',
    stopped: 'The remote branch was not overwritten.',
    error: 'Force Push failed.',
    name: 'Force Push',
  },
  replace: {
    action: 'replace',
    title: 'Replace Branch',
    summary: 'Replacing the task branch content while preserving its branch name.',
    stopped: 'The task branch was not replaced.',
    error: 'Replace Branch failed.',
    name: 'Replace Branch',
  },
  abort: {
    action: 'abort',
    title: 'Abort Git Operation',
    summary: 'Stopping the current Git operation and restoring the task branch.',
    stopped: 'Git operation could not be aborted.',
    error: 'Unable to abort Git operation.',
    name: 'Abort Git operation',
  },
  commit: {
    action: 'commit',
    title: 'Commit',
    summary: 'Preparing changes and generating a commit message.',
    stopped: 'No commit was created.',
    error: 'Commit failed.',
    name: 'Commit',
  },
  reset: {
    action: 'reset',
    title: 'Reset Changes',
    summary: 'Discarding uncommitted changes from the task branch.',
    stopped: 'Changes could not be reset.',
    error: 'Reset failed.',
    name: 'Reset',
  },
  fetch: {
    action: 'fetch',
    title: 'Fetch Remote Branches',
    summary: 'Refreshing remote branch information from origin.',
    stopped: 'Remote branch information could not be refreshed.',
    error: 'Fetch failed.',
    name: 'Fetch',
  },
}

type Details = Pick<TaskOperation, 'action' | 'title'> & Partial<TaskOperation>

export function newTaskOperation(details: Details): TaskOperation {
  const now = Date.now()
  const random = Math.random().toString(36).slice(2, 8)
  return {
    operationId: `${details.action}-${now.toString(36)}-${random}`,
    domain: 'git',
    status: 'running',
    steps: [],
    startedAt: new Date(now).toISOString(),
    ...details,
  }
}

/** An operation that stopped at conflicts waits for somebody to resolve them. */
export const gitResultStatus = (ok: boolean, state?: GitOperationState): TaskOperation['status'] =>
  ok ? 'success' : state?.conflictedFiles.length ? 'blocked' : 'failed'

export const operationSteps = (steps: readonly SetupStep[]): TaskOperationStep[] =>
  steps.map(({ level, message, at }) => ({ level, message, at }))

export function syncMergeResultSummary(answer: GitOperationResult, push: boolean): string {
  const { ok, createdTargetBranch, targetRemoteBranch, commits, operationState } = answer
  const count = (kind: 'integrated' | 'rebased' | 'pushed') => commits?.[kind]?.length ?? 0
  if (ok && createdTargetBranch) return `Created and pushed ${targetRemoteBranch}.`
  if (ok && push)
    return `Integrated ${count('integrated')}, rebased ${count('rebased')}, and pushed ${count('pushed')} commits to the tracking branch.`
  if (ok) return `Integrated ${count('integrated')} and rebased ${count('rebased')} commits.`
  const conflicts = operationState?.conflictedFiles.length ?? 0
  return conflicts > 0
    ? `Paused with ${conflicts} conflicted file${conflicts === 1 ? '' : 's'}.`
    : gitRunTexts.merge.stopped
}
