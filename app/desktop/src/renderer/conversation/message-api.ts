import type { ApiPage, TaskMessage } from '@quillmere/domain/cloud-records'
import { apiQuery, callApi, recordPage } from '../cloud/records.ts'
import { taskPath } from '../cloud/tasks.ts'
import { normalizeMessageDurationMs } from '../lib/time.ts'
import { formatMessageTime, type TaskTimelineItem, withValues } from './timeline.ts'

/** API calls for the messages of a task that are stored in the cloud. */

/**
 * Returns a page of messages: the newest page without `cursor`, otherwise the next older one. `cursor` is the
 * `nextCursor` of the page before.
 */
export async function listTaskMessages(
  token: string,
  projectId: string,
  workflowId: string,
  taskId: string,
  { limit = 20, cursor }: { limit?: number; cursor?: string | null } = {},
): Promise<ApiPage<TaskTimelineItem>> {
  const path = `${taskPath(projectId, workflowId, taskId)}/messages`
  const query = apiQuery({ limit, cursor: cursor ?? undefined })
  const page = recordPage(await callApi<ApiPage<TaskMessage>>(token, 'GET', path + query))
  return { ...page, items: page.items.map(mapMessage) }
}

/**
 * Uploads messages. The cloud adds new ones and replaces those with the same ID. Returns the messages as the cloud has
 * stored them.
 */
export async function syncTaskMessages(
  token: string,
  projectId: string,
  workflowId: string,
  taskId: string,
  messages: TaskTimelineItem[],
): Promise<TaskTimelineItem[]> {
  const path = `${taskPath(projectId, workflowId, taskId)}/messages`
  const answer = await callApi<ApiPage<TaskMessage>>(token, 'POST', path, { messages })
  return recordPage(answer).items.map(mapMessage)
}

export function mapMessage(remote: TaskMessage): TaskTimelineItem {
  const { id, kind, role, author, body, payload, attachments, durationMs, changeSummary } = remote
  const createdAtIso = normalizeIso(remote.createdAtIso) || normalizeIso(remote.createdAt) || undefined
  const createdAt = createdAtIso ? formatMessageTime(createdAtIso) : remote.createdAt
  const item = { id, author, body, createdAt, createdAtIso }
  if (kind === 'operation' || kind === 'notice')
    return withValues({ ...item, kind, role: 'system', payload }) as TaskTimelineItem
  return withValues({
    ...item,
    kind,
    role,
    attachments: Array.isArray(attachments) ? attachments : [],
    durationMs: normalizeMessageDurationMs(durationMs),
    changeSummary,
  })
}

/** Converts a date with time to ISO format. Returns an empty string if the value is not such a date. */
export function normalizeIso(value: unknown): string {
  const time = typeof value === 'string' && value.includes('T') ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? '' : new Date(time).toISOString()
}
