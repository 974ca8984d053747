import type { MessageRole, NoticePayload } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import { type TaskOperation, taskOperationStatuses } from '@quillmere/domain/task-operation'
import type { AgentTurnChangeSummary } from '@quillmere/domain/workspace-records'
import type { LocalMetadata } from './local-metadata.ts'

/** Items of a task's conversation. */

interface TimelineItem extends LocalMetadata {
  /** Unique within the task. */
  id: string
  author: string
  body: string
  /** Time of day, formatted for display. */
  createdAt: string
  /** Determines the order of the items. Missing only in items of older versions. */
  createdAtIso?: string
}

export interface TaskChatItem extends TimelineItem {
  kind?: 'chat'
  role: MessageRole
  attachments?: ImageAttachment[]
  /** How long the agent took for the answer. */
  durationMs?: number
  /** What the turn changed in the worktree; only answers have one. */
  changeSummary?: AgentTurnChangeSummary
}

export interface TaskOperationItem extends TimelineItem {
  kind: 'operation'
  role: 'system'
  payload: TaskOperation
}

/** Created only by the cloud. */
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

/** Returns the same ID for every state of an operation, so that each state replaces the previous one. */
export const taskOperationMessageId = (operationId: string): string => `message-operation-${operationId}`

/** Formats an operation as plain text, for clients that do not show cards. */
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

/** Formats a time of day as the system does. */
export const formatMessageTime = (iso: string): string =>
  new Date(iso).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })

/** Removes fields whose value is `undefined`. When merged, they would overwrite existing values. */
export const withValues = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
