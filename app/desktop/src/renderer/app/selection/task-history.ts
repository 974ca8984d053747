import type { Task } from '@quillmere/domain/cloud-records'
import { followSignIn } from '../../cloud/account.ts'
import { listTaskMessages } from '../../conversation/message-api.ts'
import { cloudLacksMessages } from '../../conversation/message-sync.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import { ofTask } from '../../lib/task-map.ts'
import type { Page } from '../page.ts'
import { type MessageSync, taskMessageContext } from '../turns/message-sync.ts'
import type { TaskMessagePageState } from '../turns/records.ts'

const CHAT_HISTORY_PAGE_SIZE = 20
const unread: TaskMessagePageState = { loadingRecent: false, loadingOlder: false, nextCursor: null }

/** Brings what the cloud has of a conversation into the one that is kept here. Nobody is told when that fails: the
 * conversation stands as it is, and the next occasion tries again. */
export function createTaskHistory(
  page: Page,
  { scheduleTaskMessageSync }: Pick<MessageSync, 'scheduleTaskMessageSync'>,
) {
  const { agent, taskRecords } = page
  const pageOf = (taskId: string) => taskRecords.messagePageByTask.get(taskId) ?? unread
  const patch = (taskId: string, change: Partial<TaskMessagePageState>) =>
    taskRecords.messagePageByTask.set(taskId, { ...pageOf(taskId), ...change })

  async function load(task: Task, which: 'loadingRecent' | 'loadingOlder'): Promise<void> {
    const context = taskMessageContext(page, task)
    if (!context) return
    const { token, projectId, workflowId, taskId } = context
    const cursor = which === 'loadingOlder' ? pageOf(taskId).nextCursor : null
    const stillSignedIn = followSignIn()
    patch(taskId, { [which]: true })
    try {
      const options = { limit: CHAT_HISTORY_PAGE_SIZE, cursor }
      const { items, nextCursor } = await listTaskMessages(token, projectId, workflowId, taskId, options)
      if (!stillSignedIn()) return
      agent.mergeMessages(taskId, items, { showSaved: false })
      patch(taskId, { [which]: false, nextCursor })
      const isNewest = which === 'loadingRecent'
      if (isNewest && cloudLacksMessages({ items, nextCursor }, agent.messagesForRemote(taskId)))
        scheduleTaskMessageSync(task)
    } catch (error) {
      if (!stillSignedIn()) return
      patch(taskId, { [which]: false })
      const event = which === 'loadingRecent' ? 'load_recent_failed' : 'load_older_failed'
      logRendererEvent('warn', 'agent.messages', event, { taskId, message: messageOf(error) })
    }
  }

  return {
    async loadRecentMessages(task: Task | undefined): Promise<void> {
      if (task && !pageOf(task.id).loadingRecent) await load(task, 'loadingRecent')
    },
    /** What is kept here comes first. The next pages of the cloud may be here already: somebody at the top would see
     * nothing happen, and cannot scroll further up to ask again. */
    async loadOlderMessages(): Promise<void> {
      const task = page.tasks.active()
      if (!task || (await agent.loadOlderLocalMessages(task.id)) || pageOf(task.id).loadingOlder) return
      const oldest = () => agent.messagesForTask(task.id)[0]?.id
      const before = oldest()
      let cursor: string | null = null
      while (oldest() === before && page.activeTaskId() === task.id) {
        const { nextCursor } = pageOf(task.id)
        // A page that could not be read leaves its cursor.
        if (!nextCursor || nextCursor === cursor) return
        cursor = nextCursor
        await load(task, 'loadingOlder')
      }
    },
    isLoadingHistory: (taskId: string): boolean =>
      taskRecords.messagePageByTask.get(taskId)?.loadingOlder ||
      ofTask(agent.localMessagePages(), taskId)?.loading ||
      false,
    /** There is more before what is shown. */
    hasHistory: (taskId: string): boolean =>
      Boolean(taskRecords.messagePageByTask.get(taskId)?.nextCursor) ||
      ofTask(agent.localMessagePages(), taskId)?.hasOlder ||
      false,
  }
}

export type TaskHistory = ReturnType<typeof createTaskHistory>
