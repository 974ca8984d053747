import type { ApiPage } from '@quillmere/domain/cloud-records'
import { createLatest } from '@quillmere/domain/order'
import { onCleanup } from 'solid-js'
import { ApiRequestError } from '../cloud/client.ts'
import { type logRendererEvent, messageOf } from '../lib/log.ts'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { messageTimestampValue } from './merge.ts'
import { syncTaskMessages } from './message-api.ts'
import type { TaskTimelineItem } from './timeline.ts'

/** Which conversation to send, and as whom. */
export interface TaskMessageSyncContext {
  token: string
  projectId: string
  workflowId: string
  taskId: string
}

interface Options {
  debounceMs: number
  /** Messages of one request. */
  chunkSize: number
  messagesForRemote: (taskId: string) => TaskTimelineItem[]
  mergeMessages: (taskId: string, items: TaskTimelineItem[], options: { showSaved: boolean }) => void
  showSavedLabel: () => void
  logEvent: typeof logRendererEvent
}

export interface TaskMessageSyncController {
  /** Sends the task's conversation a while after its last change. */
  schedule(context: TaskMessageSyncContext | null | undefined, options?: { delayMs?: number }): void
  /** For signing out: nothing more is sent, and answers that are still to come change nothing. */
  clearAll(): void
}

const RETRY_MS = 30_000

/** Sends conversations to the cloud: for each task one batch at a time, each with all that it lacks by then. */
export function createTaskMessageSyncController(options: Options): TaskMessageSyncController {
  const { debounceMs, chunkSize, messagesForRemote, mergeMessages, showSavedLabel, logEvent } = options
  const syncTimers = new Map<string, ReturnType<typeof setTimeout>>()
  /** Replaced as a whole when somebody signs out. */
  let syncQueue = new Map<string, (context: TaskMessageSyncContext) => Promise<void>>()

  function schedule(
    context: TaskMessageSyncContext | null | undefined,
    { delayMs = debounceMs }: { delayMs?: number } = {},
  ): void {
    if (!context) return
    const { taskId } = context
    clearTimeout(syncTimers.get(taskId))
    const send = () => {
      syncTimers.delete(taskId)
      enqueue(context)
    }
    syncTimers.set(taskId, setTimeout(send, delayMs))
    recordRendererPerfCounter('task_messages.sync_scheduled')
  }

  function enqueue(context: TaskMessageSyncContext): void {
    const queue = syncQueue
    const stillCounts = () => queue === syncQueue
    const send = queue.get(context.taskId) ?? createLatest((next) => syncBatch(next, stillCounts))
    queue.set(context.taskId, send)
    void send(context)
  }

  async function syncBatch(context: TaskMessageSyncContext, stillCounts: () => boolean): Promise<void> {
    const { taskId } = context
    const messages = stillCounts() ? messagesForRemote(taskId) : []
    if (!messages.length) return
    recordRendererPerfCounter('task_messages.sync_started')
    recordRendererPerfCounter('task_messages.sync_message_count', messages.length)
    try {
      for (let start = 0; start < messages.length; start += chunkSize)
        await syncChunk(context, messages.slice(start, start + chunkSize), stillCounts)
      recordRendererPerfCounter('task_messages.sync_finished')
      if (stillCounts()) showSavedLabel()
    } catch (error) {
      recordRendererPerfCounter('task_messages.sync_failed')
      logEvent('warn', 'agent.messages', 'sync_failed', { taskId, message: messageOf(error) })
      // The user may change nothing more in this task, and would miss it on other machines.
      if (stillCounts() && !isRefusal(error) && !syncTimers.has(taskId))
        schedule(context, { delayMs: RETRY_MS })
    }
  }

  async function syncChunk(
    { token, projectId, workflowId, taskId }: TaskMessageSyncContext,
    sent: TaskTimelineItem[],
    stillCounts: () => boolean,
  ): Promise<void> {
    const answer = await syncTaskMessages(token, projectId, workflowId, taskId, sent)
    if (!stillCounts()) return
    const unchanged = new Set(messagesForRemote(taskId))
    const changedSince = new Set(sent.filter((item) => !unchanged.has(item)).map(({ id }) => id))
    const news = answer.filter(({ id }) => !changedSince.has(id))
    mergeMessages(taskId, news, { showSaved: false })
  }

  function clearAll(): void {
    for (const timer of syncTimers.values()) clearTimeout(timer)
    syncTimers.clear()
    syncQueue = new Map()
  }
  onCleanup(clearAll)

  return { schedule, clearAll }
}

/** Whether the newest page of the cloud lacks messages that are known here: those of a page that was closed while the
 * cloud could not be reached. */
export function cloudLacksMessages(newest: ApiPage<TaskTimelineItem>, known: TaskTimelineItem[]): boolean {
  const there = new Set(newest.items.map(({ id }) => id))
  const [oldest] = newest.items
  const pageStart = newest.nextCursor && oldest ? messageTimestampValue(oldest) : undefined
  return known.some(
    (item) =>
      !there.has(item.id) && (messageTimestampValue(item) ?? 0) > (pageStart ?? Number.NEGATIVE_INFINITY),
  )
}

/** The cloud has understood the request and does not want it: sending it again changes nothing. Unlike these two, which
 * ask for patience. */
export const isRefusal = (error: unknown): boolean =>
  error instanceof ApiRequestError && error.status < 500 && ![408, 429].includes(error.status)
