import { isRecord } from '@quillmere/domain/checks'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { isWindowFocused } from '../lib/visibility.ts'
import { openDocument } from '../storage/document.ts'
import { userLocalKey } from '../storage/json-cache.ts'

/** Names the place of its task, which no list may show just then. */
export interface ReviewNotice extends Pick<TaskWorkspaceBinding, 'taskId' | 'projectId' | 'workflowId'> {
  failed?: true
}
type ReviewNotices = Readonly<Record<string, ReviewNotice>>

interface Parts {
  activeTaskId: () => string
  bindingForTask: (taskId: string) => TaskWorkspaceBinding | undefined
}

/** The tasks in which something has ended that their user has not looked at, by id. They wait for as long as that
 * takes, also until the next morning. */
export function createReviewNotices(userId: string, { activeTaskId, bindingForTask }: Parts) {
  const file = openDocument<ReviewNotices>({
    key: userLocalKey(userId, 'review-notices.json'),
    parse: (stored) => (isRecord(stored) && Object.values(stored).every(isRecord) ? (stored as never) : null),
    empty: {},
  })
  // Without the file there are those of this page.
  void file.load().catch(() => {})

  return {
    all: file.value,
    /** Something has ended in the task. */
    raise(taskId: string, hasFailed = false): void {
      const binding = bindingForTask(taskId)
      if (!binding || (taskId === activeTaskId() && isWindowFocused())) return
      const { projectId, workflowId } = binding
      const notice = { taskId, projectId, workflowId, ...(hasFailed && { failed: true as const }) }
      file.change((notices) => ({ ...notices, [taskId]: notice }))
    },
    /** Of a task, or of all in a workflow or project. */
    clear: (id: string): void =>
      file.change((notices) => {
        const left = Object.entries(notices).filter(([, notice]) => !Object.values(notice).includes(id))
        return left.length < Object.keys(notices).length ? Object.fromEntries(left) : notices
      }),
  }
}
