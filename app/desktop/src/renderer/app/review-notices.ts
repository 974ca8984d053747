import { isRecord } from '@quillmere/domain/checks'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { isWindowFocused } from '../lib/visibility.ts'
import { openDocument } from '../storage/document.ts'
import { userLocalKey } from '../storage/json-cache.ts'

/** A notice that a task has a result that the user has not seen. Contains the project and workflow, because the
 * task may be in none of the loaded lists. */
export interface ReviewNotice extends Pick<TaskWorkspaceBinding, 'taskId' | 'projectId' | 'workflowId'> {
  failed?: true
}
type ReviewNotices = Readonly<Record<string, ReviewNotice>>

interface Parts {
  activeTaskId: () => string
  bindingForTask: (taskId: string) => TaskWorkspaceBinding | undefined
}

/** Stores which tasks have a result that the user has not seen, by task ID. A notice stays, even after a restart,
 * until the user has opened the task. */
export function createReviewNotices(userId: string, { activeTaskId, bindingForTask }: Parts) {
  const file = openDocument<ReviewNotices>({
    key: userLocalKey(userId, 'review-notices.json'),
    parse: (stored) => (isRecord(stored) && Object.values(stored).every(isRecord) ? (stored as never) : null),
    empty: {},
  })
  // Ignore the error: if the file cannot be read, only new notices are shown.
  void file.load().catch(() => {})

  return {
    all: file.value,
    /** Adds a notice when an agent or a Git operation has finished, unless the user is looking at the task. */
    raise(taskId: string, hasFailed = false): void {
      const binding = bindingForTask(taskId)
      if (!binding || (taskId === activeTaskId() && isWindowFocused())) return
      const { projectId, workflowId } = binding
      const notice = { taskId, projectId, workflowId, ...(hasFailed && { failed: true as const }) }
      file.change((notices) => ({ ...notices, [taskId]: notice }))
    },
    /** Removes the notice of a task, or all notices of a workflow or project. */
    clear: (id: string): void =>
      file.change((notices) => {
        const remaining = Object.entries(notices).filter(([, notice]) => !Object.values(notice).includes(id))
        return remaining.length < Object.keys(notices).length ? Object.fromEntries(remaining) : notices
      }),
  }
}
