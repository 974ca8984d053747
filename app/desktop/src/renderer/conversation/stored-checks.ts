import type { TaskAgentSession } from './agent-session.ts'
import type { TaskTimelineItem } from './timeline.ts'

/** What of the stored conversations can be used. Fields that are not named here are kept as they are. */

type Check = (value: unknown) => boolean
type StoredRecord = Record<string, unknown>

export const isRecord = (value: unknown): value is StoredRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const text: Check = (value) => typeof value === 'string'
const finite: Check = (value) => Number.isFinite(value)
const positive: Check = (value) => finite(value) && (value as number) > 0
const oneOf =
  (...words: string[]): Check =>
  (value) =>
    words.includes(value as string)
/** May be missing, but not null. */
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value)
const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check)
const record =
  (fields: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) && Object.entries(fields).every(([name, check]) => check(value[name]))

const item = { id: text, author: text, body: text, createdAt: text, createdAtIso: optional(text) }

const isChangeSummary = record({
  totalFiles: finite,
  totalAdded: finite,
  totalDeleted: finite,
  files: listOf(
    record({
      path: text,
      added: finite,
      deleted: finite,
      status: oneOf('added', 'modified', 'deleted', 'renamed', 'unknown'),
    }),
  ),
})

const isChatItem = record({
  ...item,
  role: oneOf('user', 'assistant', 'system'),
  durationMs: optional(positive),
  changeSummary: optional(isChangeSummary),
})

const isOperationItem = record({
  ...item,
  role: oneOf('system'),
  payload: record({
    operationId: text,
    domain: oneOf('git'),
    // Another version may know more of both: they are shown as they stand.
    action: text,
    status: text,
    title: text,
    startedAt: text,
    completedAt: optional(text),
    steps: listOf(record({ level: oneOf('info', 'success', 'error'), message: text, at: optional(text) })),
  }),
})

const isNoticeItem = record({
  ...item,
  role: oneOf('system'),
  payload: record({ tone: oneOf('info', 'warning', 'error'), title: optional(text) }),
})

export function isTaskTimelineItem(value: unknown): value is TaskTimelineItem {
  if (!isRecord(value)) return false
  switch (value.kind) {
    case undefined:
    case 'chat':
      return isChatItem(value)
    case 'operation':
      return isOperationItem(value)
    case 'notice':
      return isNoticeItem(value)
    default:
      return false
  }
}

export const isTaskAgentSession = record({
  taskId: text,
  sessionId: text,
  status: oneOf('idle', 'connected', 'working'),
  worktreePath: optional(text),
  workingBranch: optional(text),
  model: optional(text),
  thinkingLevel: optional(text),
  codexThreadId: optional(text),
  permissionMode: optional(oneOf('auto', 'full-access')),
  runtime: optional(oneOf('preview', 'codex-app-server')),
  createdAt: text,
  updatedAt: text,
}) as (value: unknown) => value is TaskAgentSession
