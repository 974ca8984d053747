import type { MessageRole, NoticePayload } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { type TaskOperation, taskOperationStatuses } from '@quillmere/domain/task-operation'
import type { AgentTurnChangeSummary } from '@quillmere/domain/workspace-records'
import type { LocalMetadata } from './local-metadata.ts'

/** What the conversation of a task is made of. */

interface TimelineItem extends LocalMetadata {
  /** Unique within the task. */
  id: string
  author: string
  body: string
  /** A time of day for display. */
  createdAt: string
  /** Orders the items. Only items of older versions lack it. */
  createdAtIso?: string
}

export interface TaskChatItem extends TimelineItem {
  kind?: 'chat'
  role: MessageRole
  attachments?: ImageAttachment[]
  /** How long the agent took for an answer. */
  durationMs?: number
  /** What the turn changed in the worktree; only answers have one. */
  changeSummary?: AgentTurnChangeSummary
}

export interface TaskOperationItem extends TimelineItem {
  kind: 'operation'
  role: 'system'
  payload: TaskOperation
}

/** Only the cloud makes notices. */
export interface TaskNoticeItem extends TimelineItem {
  kind: 'notice'
  role: 'system'
  payload: NoticePayload
}

export type TaskTimelineItem = TaskChatItem | TaskOperationItem | TaskNoticeItem

export const isTaskChatMessage = (item: TaskTimelineItem): item is TaskChatItem =>
  item.kind === undefined || item.kind === 'chat'
export const isTaskOperationMessage = (item: TaskTimelineItem): item is TaskOperationItem =>
  item.kind === 'operation' && Boolean(item.payload)
export const isTaskNoticeMessage = (item: TaskTimelineItem): item is TaskNoticeItem => item.kind === 'notice'

/** Every state of one operation has the same id, so each replaces the one before. */
export const taskOperationMessageId = (operationId: string): string => `message-operation-${operationId}`

/** An operation as plain text, for readers that know no cards. */
export function formatTaskOperationFallbackBody(operation: TaskOperation): string {
  const { title, status, summary, filesChanged } = operation
  const named = (name: string, value?: string) => value && `${name}: ${value}`
  const lines = [
    `${title}: ${taskOperationStatuses[status]}`,
    summary,
    named('Target', operation.targetBranch),
    named('Source', operation.sourceBranch),
    named('Commit', operation.commitHash),
    filesChanged !== undefined && `Files changed: ${filesChanged}`,
    named('Backup', operation.backupRef),
    named('Pull request', operation.pullRequestUrl),
    named('Error', operation.error),
  ]
  return lines.filter(Boolean).join('\n')
}

/** The time of day in the system's own format. */
export const formatMessageTime = (iso: string): string =>
  new Date(iso).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })

/** Without the fields that have no value. Such a field would take the value away from an item that it is merged
 * into. */
export const withValues = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
