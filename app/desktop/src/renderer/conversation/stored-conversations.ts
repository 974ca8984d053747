import type { TaskOperation } from '@quillmere/domain/cloud-records'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { readLocalJson, userLocalKey } from '../local/json-cache.ts'
import type { TaskAgentSession } from './agent-session.ts'
import { isRecord, isTaskAgentSession, isTaskTimelineItem } from './stored-checks.ts'
import { formatTaskOperationFallbackBody, isTaskOperationMessage, type TaskTimelineItem } from './timeline.ts'

/** The files that hold the conversations of one user's tasks. */

/** By task id. */
export type TaskAgentSessions = Readonly<Record<string, TaskAgentSession>>

export const taskAgentSessionsCacheKey = (userId: string): string =>
  userLocalKey(userId, 'task-agent-sessions.json')
export const taskAgentMessagesCacheKey = (userId: string, taskId: string): string =>
  userLocalKey(userId, 'task-agent-messages', `${taskId}.json`)
/** One file for everything, as older versions wrote it. */
export const taskAgentStateCacheKey = (userId: string): string =>
  userLocalKey(userId, 'task-agent-state.json')

/** Tasks whose turn had not ended when the file was written. */
export const tasksAtWork = (stored: unknown): string[] =>
  Object.values(isRecord(stored) ? stored : {})
    .filter(isTaskAgentSession)
    .filter(({ status }) => status === 'working')
    .map(({ taskId }) => taskId)

/** Whether a turn goes on after the page was loaded anew is for the main process to say. */
export function parseSessions(stored: unknown): TaskAgentSessions {
  if (!isRecord(stored)) return {}
  const sessions = Object.entries(stored).flatMap(([taskId, session]) => {
    if (!isTaskAgentSession(session) || session.taskId !== taskId) return []
    return [[taskId, session.status === 'working' ? { ...session, status: 'connected' as const } : session]]
  })
  return Object.fromEntries(sessions)
}

export const parseTaskMessages = (stored: unknown): TaskTimelineItem[] =>
  Array.isArray(stored) ? stored.filter(isTaskTimelineItem) : []

const UNKNOWN_END =
  'Quillmere was closed before it heard how this operation ended. The branch shows what became of it.'

/** Nobody follows a Git operation beyond the page that began it: its card would turn its wheel for ever. */
export function withoutRunningOperation(item: TaskTimelineItem): TaskTimelineItem {
  if (!isTaskOperationMessage(item) || item.payload.status !== 'running') return item
  const payload: TaskOperation = { ...item.payload, status: 'cancelled', error: UNKNOWN_END }
  return { ...item, payload, body: formatTaskOperationFallbackBody(payload) }
}

/** What is on disk, for readers outside the conversation itself. A file that cannot be read counts as empty. */
export async function readTaskAgentMessages(userId: string, taskId: string): Promise<TaskTimelineItem[]> {
  try {
    return await readLocalJson(taskAgentMessagesCacheKey(userId, taskId), parseTaskMessages, [])
  } catch (error) {
    logRendererEvent('warn', 'agent.messages', 'read_local_failed', { taskId, message: messageOf(error) })
    return []
  }
}

export interface TaskMessagePage {
  /** The oldest first. */
  items: TaskTimelineItem[]
  hasOlder: boolean
  /** The offset of the next older page. */
  nextOffset?: number
}

/** A page counted from the newest end. */
export async function readTaskAgentMessagesPage(
  userId: string,
  taskId: string,
  { limit, offset = 0 }: { limit: number; offset?: number },
): Promise<TaskMessagePage> {
  const items = await readTaskAgentMessages(userId, taskId)
  const end = Math.max(0, items.length - Math.max(0, offset))
  const start = Math.max(0, end - Math.max(1, limit))
  const page = { items: items.slice(start, end), hasOlder: start > 0 }
  return start > 0 ? { ...page, nextOffset: items.length - start } : page
}
