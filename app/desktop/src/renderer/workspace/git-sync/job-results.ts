import type { GitJob } from '@quillmere/domain/jobs'
import { plainBranchName } from '@quillmere/domain/origin-branch'
import type { TaskOperation } from '@quillmere/domain/task-operation'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createEffect } from 'solid-js'
import { jobs, onJobEnd } from '../../lib/jobs.ts'
import { messageOf } from '../../lib/log.ts'
import { endedOperation } from './operations.ts'

interface Parts {
  /**
   * Returns the record of a task's worktree and branch, once these records are loaded. The result is `undefined` if
   * the task no longer belongs to the signed-in user.
   */
  findBinding(taskId: string): Promise<TaskWorkspaceBinding | undefined>
  setBinding(binding: TaskWorkspaceBinding): void
  /** Adds the operation's card to the task's conversation, or updates it. Resolves once the card is stored. */
  showOperation(taskId: string, operation: TaskOperation): Promise<void>
  /**
   * Stores the remote branch of a successful push as the task's tracking branch. Later pushes go to the tracking branch
   * by default.
   */
  followBranch(binding: TaskWorkspaceBinding, trackingBranch: string): Promise<void>
  refreshGitInfo(taskId: string): void
}

/**
 * Shows the progress and results of Git operations on their cards in the conversation. Includes operations that were
 * started before the page was reloaded.
 */
export function followGitJobs(parts: Parts): void {
  /** The progress that each card shows, by operation ID. A card is only updated if its progress has changed. */
  const shown = new Map<string, string>()
  createEffect(() => {
    for (const job of jobs()) if (job.kind === 'git' && !job.result) void showRunning(job)
  })
  async function showRunning({ taskId, operation }: GitJob): Promise<void> {
    const progress = `${operation?.steps.length} ${operation?.summary}`
    if (!operation || shown.get(operation.operationId) === progress) return
    shown.set(operation.operationId, progress)
    if (await parts.findBinding(taskId)) await parts.showOperation(taskId, operation)
  }

  async function keep({ taskId, operation, result, isStopped }: GitJob): Promise<boolean> {
    const binding = await parts.findBinding(taskId)
    if (!binding || !result) return false
    // A job without an operation was not started by the user and has no card. It reports that an SSH host can be
    // reached again, so refresh the Git status.
    if (!operation) parts.refreshGitInfo(taskId)
    if (!operation) return true
    shown.delete(operation.operationId)
    const ended = endedOperation(operation, result, isStopped)
    const { action, targetBranch = '' } = operation
    if (result.ok && action === 'replace')
      parts.setBinding({
        ...binding,
        baseBranch: plainBranchName(targetBranch),
        updatedAt: new Date().toISOString(),
      })
    if (result.ok && action === 'sync')
      try {
        await parts.followBranch(binding, targetBranch)
      } catch (error) {
        // Mark the operation as failed, because the new tracking branch could not be stored. The summary on the card
        // still says that the push has succeeded.
        Object.assign(ended, { status: 'failed', error: messageOf(error) || 'Sync failed.' })
      }
    await parts.showOperation(taskId, ended)
    parts.refreshGitInfo(taskId)
    return true
  }
  onJobEnd('git', keep)
}
