/** The main process owns each chat about a wiki. These functions apply its events to the page's copy of the chat. */
import type {
  LegacyWikiChatSession,
  WikiChatDelta,
  WikiChatSession,
  WikiChatSessionEvent,
} from '@quillmere/domain/wiki-chat'

/** Returns the chat after an event. Events and responses can arrive in the wrong order, so older ones are ignored. */
export const applyWikiChatSessionEvent = (
  shown: WikiChatSession,
  event: WikiChatSessionEvent,
): WikiChatSession =>
  event.type === 'snapshot' ? newerSnapshot(shown, event.snapshot) : withDelta(shown, event)

const isSameChat = (
  left: Pick<WikiChatSession, 'userId' | 'projectId'>,
  right: Pick<WikiChatSession, 'userId' | 'projectId'>,
) => left.userId === right.userId && left.projectId === right.projectId

export const newerSnapshot = (shown: WikiChatSession, snapshot: WikiChatSession): WikiChatSession =>
  isSameChat(shown, snapshot) && snapshot.sequence >= shown.sequence ? snapshot : shown

function withDelta(shown: WikiChatSession, event: WikiChatDelta): WikiChatSession {
  const { messageId, delta, runId, threadId, sequence, at } = event
  const known = shown.messages.some(({ id }) => id === messageId)
  if (!known || !isSameChat(shown, event) || sequence <= shown.sequence) return shown
  if (shown.activeRunId && shown.activeRunId !== runId) return shown
  return {
    ...shown,
    threadId: threadId || shown.threadId,
    sequence,
    updatedAt: at,
    messages: shown.messages.map((message) =>
      message.id === messageId ? { ...message, body: message.body + delta, pending: true } : message,
    ),
  }
}

/** Returns the name under which earlier versions kept a project's chat in the browser's local storage. */
export const legacyChatKey = (userId: string, projectId: string): string =>
  `quillmere:wiki-chat:${userId}:${projectId}`

export function readLegacyWikiChatSession(stored: string | null): LegacyWikiChatSession | undefined {
  if (!stored) return undefined
  try {
    const { threadId, messages } = (JSON.parse(stored) ?? {}) as Record<string, unknown>
    return {
      threadId: typeof threadId === 'string' ? threadId : undefined,
      messages: Array.isArray(messages) ? messages : undefined,
    }
  } catch {
    return undefined
  }
}
