import type { logRendererEvent } from '../lib/log.ts'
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
  clearAll(): void
}

export function createTaskMessageSyncController(_options: Options): TaskMessageSyncController {
  throw new Error('The upload of conversations is being built.')
}
