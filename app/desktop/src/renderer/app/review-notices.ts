import { isRecord } from '@quillmere/domain/checks'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { isWindowFocused } from '../lib/visibility.ts'
import { openDocument } from '../storage/document.ts'
import { userLocalKey } from '../storage/json-cache.ts'

/** Includes the task's project and workflow, because no list may contain the task at the moment. */
export interface ReviewNotice extends Pick<TaskWorkspaceBinding, 'taskId' | 'projectId' | 'workflowId'> {
  failed?: true
}
type ReviewNotices = Readonly<Record<string, ReviewNotice>>

interface Parts {
  activeTaskId: () => string
  bindingForTask: (taskId: string) => TaskWorkspaceBinding | undefined
}

/** Tasks with a result that the user has not seen yet, by task id. Notices are stored until the user has seen them. */
export function createReviewNotices(userId: string, { activeTaskId, bindingForTask }: Parts) {
  const file = openDocument<ReviewNotices>({
    key: userLocalKey(userId, 'review-notices.json'),
    parse: (stored) => (isRecord(stored) && Object.values(stored).every(isRecord) ? (stored as never) : null),
    empty: {},
  })
  // If the file cannot be read, only the notices of this page are shown.
  void file.load().catch(() => {})

  return {
    all: file.value,
    /** Adds a notice after something has ended in the task, unless the user is looking at the task. */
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
        const left = Object.entries(notices).filter(([, notice]) => !Object.values(notice).includes(id))
        return left.length < Object.keys(notices).length ? Object.fromEntries(left) : notices
      }),
  }
}
