import type { MessageRole, NoticePayload } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { type TaskOperation, taskOperationStatuses } from '@quillmere/domain/task-operation'
import type { AgentTurnChangeSummary } from '@quillmere/domain/workspace-records'
import type { LocalMetadata } from './local-metadata.ts'

/** Fields that every item of a task's conversation has. */

interface TimelineItem extends LocalMetadata {
  /** ID that is unique within the task. */
  id: string
  author: string
  body: string
  /** Time of day as shown to the user, such as "14:05". */
  createdAt: string
  /** Date and time that determine the order of the items. Missing only in items of older versions. */
  createdAtIso?: string
}

export interface TaskChatItem extends TimelineItem {
  kind?: 'chat'
  role: MessageRole
  attachments?: ImageAttachment[]
  /** How long the agent took for the answer, in milliseconds. */
  durationMs?: number
  /** The files that a turn changed in the worktree. Set on the last message of the turn. */
  changeSummary?: AgentTurnChangeSummary
}

export interface TaskOperationItem extends TimelineItem {
  kind: 'operation'
  role: 'system'
  payload: TaskOperation
}

/** A notice that the cloud adds to the conversation. Clients never create one. */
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

/**
 * Returns the message ID of a Git operation. All states of the operation have the same ID, so that each one replaces
 * the previous one.
 */
export const taskOperationMessageId = (operationId: string): string => `message-operation-${operationId}`

/** Describes a Git operation as plain text, for applications that cannot show it as a card. */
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

/** Formats the time of day in the system's language. */
export const formatMessageTime = (iso: string): string =>
  new Date(iso).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })

/**
 * Removes the fields whose value is `undefined`: when two records are merged, such a field would overwrite an existing
 * value.
 */
export const withValues = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
