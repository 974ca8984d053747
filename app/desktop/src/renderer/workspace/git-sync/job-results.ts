import type { GitJob } from '@quillmere/domain/jobs'
import { plainBranchName } from '@quillmere/domain/origin-branch'
import type { TaskOperation } from '@quillmere/domain/task-operation'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { createEffect } from 'solid-js'
import { jobs, onJobEnd } from '../../lib/jobs.ts'
import { messageOf } from '../../lib/log.ts'
import { endedOperation } from './operations.ts'

interface Parts {
  /** As it is when all are known; nothing for a task that is not the signed-in user's any more. */
  findBinding(taskId: string): Promise<TaskWorkspaceBinding | undefined>
  setBinding(binding: TaskWorkspaceBinding): void
  /** Puts the card into the conversation, and answers when it is there. */
  showOperation(taskId: string, operation: TaskOperation): Promise<void>
  /** A branch that was pushed to becomes the one that the task follows. */
  followBranch(binding: TaskWorkspaceBinding, trackingBranch: string): Promise<void>
  refreshGitInfo(taskId: string): void
}

/** Keeps the cards of Git operations as the main process tells of them, also of those that an earlier page has begun. */
export function followGitJobs(parts: Parts): void {
  /** How each card stands. */
  const shown = new Map<string, string>()
  createEffect(() => {
    for (const job of jobs()) if (job.kind === 'git' && !job.result) void showRunning(job)
  })
  async function showRunning({ taskId, operation }: GitJob): Promise<void> {
    const standing = `${operation?.steps.length} ${operation?.summary}`
    if (!operation || shown.get(operation.operationId) === standing) return
    shown.set(operation.operationId, standing)
    if (await parts.findBinding(taskId)) await parts.showOperation(taskId, operation)
  }

  async function keep({ taskId, operation, result, isStopped }: GitJob): Promise<boolean> {
    const binding = await parts.findBinding(taskId)
    if (!binding || !result) return false
    // The host of a lost connection answers again.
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
        // The push went through all the same, and the record says so.
        Object.assign(ended, { status: 'failed', error: messageOf(error) || 'Sync failed.' })
      }
    await parts.showOperation(taskId, ended)
    parts.refreshGitInfo(taskId)
    return true
  }
  onJobEnd('git', keep)
}
