import type { QuickMessage, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import {
  type AgentSelection,
  normalizeAgentSelectionV2,
  resolvePersistedAgentSelection,
} from '@quillmere/domain/selection'
import { isRecord } from '../conversation/stored-checks.ts'
import { userLocalKey } from '../local/json-cache.ts'
import type {
  QueuedQuickMessageRequest,
  QuickMessageViewState,
  QuickMessageWorkspaceHistory,
} from './records.ts'

/** The files that hold one user's chats, and what of them can be used. */

export const quickMessageConversationsCacheKey = (userId: string) =>
  userLocalKey(userId, 'quick-message-conversations.json')
export const quickMessageMessagesCacheKey = (userId: string, conversationId: string) =>
  userLocalKey(userId, 'quick-message-messages', `${conversationId}.json`)
export const quickMessageQueuedRequestsCacheKey = (userId: string) =>
  userLocalKey(userId, 'quick-message-queued-requests.json')
export const quickMessageWorkspaceHistoryCacheKey = (userId: string) =>
  userLocalKey(userId, 'quick-message-workspace-history.json')
export const quickMessageViewStateCacheKey = (userId: string) =>
  userLocalKey(userId, 'quick-message-view-state.json')
export const quickMessageUnfinishedCacheKey = (userId: string) =>
  userLocalKey(userId, 'quick-message-unfinished.json')

const areTexts = (record: Record<string, unknown>, ...names: string[]) =>
  names.every((name) => typeof record[name] === 'string')

// Chats and their messages

export const parseConversations = (stored: unknown): QuickMessageConversation[] | null =>
  Array.isArray(stored) ? stored.filter(isQuickMessageConversation).map(withSelection) : null

const isQuickMessageConversation = (value: unknown): value is QuickMessageConversation =>
  isRecord(value) && areTexts(value, 'id', 'title', 'createdAt', 'updatedAt')

export const parseMessages = (stored: unknown): QuickMessage[] | null =>
  Array.isArray(stored) ? stored.filter(isQuickMessage) : null

const isQuickMessage = (value: unknown): value is QuickMessage =>
  isRecord(value) &&
  areTexts(value, 'id', 'author', 'body', 'createdAt') &&
  ['user', 'assistant', 'system'].includes(value.role as string) &&
  (value.durationMs === undefined || (Number.isFinite(value.durationMs) && Number(value.durationMs) > 0))

/** Older records have only a model and an effort. Without a selection is what no longer names a known model. */
function settledSelection(record: {
  selection?: unknown
  model?: unknown
  thinkingLevel?: unknown
}): AgentSelection | undefined {
  const known = normalizeAgentSelectionV2(record.selection)
  if (known) return known
  const { model, thinkingLevel } = record
  const resolved = resolvePersistedAgentSelection({ model, thinkingLevel })
  return resolved.ok ? resolved.selection : undefined
}

export function withSelection<Record extends { selection?: AgentSelection }>(record: Record): Record {
  const { selection: _, ...others } = record
  const selection = settledSelection(record)
  return { ...others, ...(selection && { selection }) } as Record
}

// Waiting requests

/** By conversation id; the oldest first. */
export type QueuedRequests = Readonly<Record<string, readonly QueuedQuickMessageRequest[]>>

export const parseQueuedRequestsByConversation = (stored: unknown): QueuedRequests | null =>
  isRecord(stored)
    ? Object.fromEntries(
        Object.entries(stored)
          .map(([id, queue]) => [id, Array.isArray(queue) ? queue.flatMap(usableRequest) : []] as const)
          .filter(([id, queue]) => id && queue.length),
      )
    : null

function usableRequest(value: unknown): QueuedQuickMessageRequest[] {
  if (!isQuickMessageQueuedRequest(value)) return []
  const selection = settledSelection(value)
  return selection ? [{ ...value, selection }] : []
}

const isQuickMessageQueuedRequest = (value: unknown): value is QueuedQuickMessageRequest =>
  isRecord(value) &&
  areTexts(value, 'id', 'conversationId', 'body', 'runtimePrompt', 'model', 'thinkingLevel', 'createdAt') &&
  Array.isArray(value.attachments)

// What the page remembers

const HISTORY_LENGTH = 12
const MAX_PINNED = 200

export const parseWorkspaceHistory = (stored: unknown): QuickMessageWorkspaceHistory | null =>
  isRecord(stored)
    ? {
        localPaths: normalizeHistoryList(stored.localPaths),
        sshTargets: normalizeHistoryList(stored.sshTargets),
        remotePaths: normalizeHistoryList(stored.remotePaths),
      }
    : null

/** Different texts without blanks around them, in their order. */
export function normalizeHistoryList(list: unknown, limit = HISTORY_LENGTH): string[] {
  const texts = Array.isArray(list) ? list.filter((item) => typeof item === 'string') : []
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))].slice(0, limit)
}

export function parseQuickMessageViewState(stored: unknown): QuickMessageViewState | null {
  if (!isRecord(stored)) return null
  const { activeConversationId: active, pinnedConversationIds: pinned } = stored
  return {
    activeConversationId: typeof active === 'string' ? active.trim() : '',
    pinnedConversationIds: normalizeHistoryList(pinned, MAX_PINNED),
  }
}

// What is still to be done for a chat

/** What the cloud is told of a chat. */
export const conversationFields = [
  'title',
  'model',
  'thinkingLevel',
  'selection',
  'workspace',
  'localWorkspacePath',
  'codexThreadId',
] as const
type ConversationField = (typeof conversationFields)[number]

/** Kept on disk, so that neither a kill nor a missing network loses any of it. */
export interface Unfinished {
  /** The cloud does not know the chat yet. */
  isNew?: boolean
  /** The user has deleted the chat, and the cloud has still to be told. */
  isDeleted?: boolean
  /** What the cloud has not been told yet. */
  fields: readonly ConversationField[]
  /** Ids of messages that the cloud does not have, or not as they are now. */
  messages: readonly string[]
  turn?: RunningTurn
}

export interface RunningTurn {
  /** The message that its answer goes into. */
  answerId: string
  startedAt: number
  /** The user has chosen another model since: its thread is of no use any more. */
  otherModel?: boolean
  /** The user has chosen another workspace since. */
  otherWorkspace?: boolean
}

/** By conversation id. */
export type UnfinishedWork = Readonly<Record<string, Unfinished>>

export const parseUnfinished = (stored: unknown): UnfinishedWork | null =>
  isRecord(stored)
    ? Object.fromEntries(
        Object.entries(stored).flatMap(([id, value]) => (isRecord(value) ? [[id, unfinishedOf(value)]] : [])),
      )
    : null

function unfinishedOf({ isNew, isDeleted, fields, messages, turn }: Record<string, unknown>): Unfinished {
  const named = Array.isArray(fields) ? fields : []
  const isTurn = isRecord(turn) && areTexts(turn, 'answerId') && Number.isFinite(turn.startedAt)
  return {
    ...(isNew === true && { isNew }),
    ...(isDeleted === true && { isDeleted }),
    fields: conversationFields.filter((field) => named.includes(field)),
    messages: Array.isArray(messages) ? messages.filter((id) => typeof id === 'string') : [],
    ...(isTurn && { turn: turn as unknown as RunningTurn }),
  }
}
