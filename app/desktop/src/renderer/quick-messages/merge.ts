import type { QuickMessage, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { areAgentMessagesEqual } from '../conversation/merge.ts'
import type { UnfinishedWork } from './stored.ts'

/** A chat can be in memory, in its file and in the cloud. Here it is decided which copy counts, and what comes first.
 * Nothing here changes its arguments. */

type Conversations = readonly QuickMessageConversation[]

/** Pinned chats come first, and in both groups the one that was used last. */
export function orderQuickMessageConversations(
  conversations: Conversations,
  pinnedConversationIds: readonly string[],
): QuickMessageConversation[] {
  const pinned = new Set(pinnedConversationIds)
  return conversations.toSorted(
    (left, right) =>
      Number(pinned.has(right.id)) - Number(pinned.has(left.id)) || compareConversationOrder(left, right),
  )
}

const compareConversationOrder = (left: QuickMessageConversation, right: QuickMessageConversation): number =>
  timestampValue(right.updatedAtIso ?? right.updatedAt) - timestampValue(left.updatedAtIso ?? left.updatedAt)

/** Every message of both lists once, in order. One that stays as it is remains the same record. */
export function mergeMessageLists(
  current: readonly QuickMessage[],
  incoming: readonly QuickMessage[],
): readonly QuickMessage[] {
  const merged = new Map(current.map((message) => [message.id, message]))
  for (const message of incoming) {
    const held = merged.get(message.id)
    // An answer that is complete is not undone by an earlier copy of it.
    if (held?.durationMs && !message.durationMs) continue
    const next = held ? { ...held, ...message, body: message.body || held.body } : message
    if (!held || !areAgentMessagesEqual(held, next)) merged.set(message.id, next)
  }
  const list = [...merged.values()].sort(compareMessageOrder)
  return list.length === current.length && list.every((message, place) => message === current[place])
    ? current
    : list
}

const compareMessageOrder = (left: QuickMessage, right: QuickMessage): number =>
  timestampValue(left.createdAtIso ?? left.createdAt) - timestampValue(right.createdAtIso ?? right.createdAt)

const timestampValue = (time: string): number => Date.parse(time) || 0

interface Refresh {
  /** The list when the cloud was asked. */
  before: Conversations
  current: Conversations
  /** All that the cloud has. */
  remote: Conversations
  unfinished: UnfinishedWork
}

/** The list after the cloud has answered. What was changed here and may not be in the answer stays as it is. */
export function refreshedConversations({
  before,
  current,
  remote,
  unfinished,
}: Refresh): QuickMessageConversation[] {
  const earlier = new Map(before.map((conversation) => [conversation.id, conversation]))
  const here = new Map(current.map((conversation) => [conversation.id, conversation]))
  const hasChanged = (conversation: QuickMessageConversation) =>
    earlier.get(conversation.id) !== conversation || Object.hasOwn(unfinished, conversation.id)

  const known = new Set(remote.map(({ id }) => id))
  const onlyHere = current.filter((conversation) => !known.has(conversation.id) && hasChanged(conversation))
  const answered = remote.flatMap((conversation) => {
    const held = here.get(conversation.id)
    // Deleted while the cloud was being asked.
    if (!held && earlier.has(conversation.id)) return []
    return [held && hasChanged(held) ? held : conversation]
  })
  return [...onlyHere, ...answered]
}
