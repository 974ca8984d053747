import type { QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { createLatest } from '@quillmere/domain/order'
import { type Setter, untrack } from 'solid-js'
import { isRefusal } from '../conversation/message-sync.ts'
import { messageOf } from '../lib/log.ts'
import { scheduleRendererTask } from '../lib/scheduler.ts'
import type { Chats } from './chats.ts'
import {
  createQuickMessageConversation,
  isQuickMessageConversationNotFoundError,
  syncQuickMessageMessages,
  updateQuickMessageConversation,
} from './cloud-api.ts'
import { conversationFields, type Unfinished } from './stored.ts'

const MESSAGES_PER_REQUEST = 20
const RETRY_MS = 30_000

export interface CloudOptions {
  /** Nothing while the user is signed out. */
  token: () => string | undefined
  setError: Setter<string>
}

/** Brings to the cloud what it does not have of the chats. Nothing is forgotten until it has taken it. */
export function createCloudPush(chats: Chats, { token, setError }: CloudOptions) {
  const pushes = new Map<string, (id: string) => Promise<void>>()
  /** Chats of which the user knows that they could not be sent. */
  const failing = new Set<string>()

  /** Tells the cloud what it does not know of a chat: one request after the other, each with the newest state. */
  function push(id: string): Promise<void> {
    const send = pushes.get(id) ?? createLatest(pushNow)
    pushes.set(id, send)
    return send(id)
  }

  const pushSoon = (id: string, delayMs: number): void =>
    scheduleRendererTask({ key: `quick-message:push:${id}`, delayMs, task: () => void push(id) })

  async function pushNow(id: string): Promise<void> {
    const conversation = untrack(() => chats.find(id))
    const work = untrack(() => chats.unfinishedOf(id))
    const asUser = token()
    if (!asUser || !conversation || !work) return
    try {
      if (work.isDeleted) return await pushDeletion(asUser, id, work)
      await pushConversation(asUser, conversation, work)
      await pushMessages(asUser, id)
      failing.delete(id)
    } catch (error) {
      if (!failing.has(id)) setError(messageOf(error) || 'Failed to sync quick messages.')
      failing.add(id)
      if (isRefusal(error)) return
      scheduleRendererTask({
        key: `quick-message:push-again:${id}`,
        delayMs: RETRY_MS,
        task: () => void push(id),
      })
    }
  }

  async function pushConversation(
    asUser: string,
    conversation: QuickMessageConversation,
    { isNew, fields }: Unfinished,
  ): Promise<void> {
    const { id } = conversation
    const told = isNew ? conversationFields : fields
    if (!told.length) return
    const values = Object.fromEntries(told.map((field) => [field, conversation[field]]))
    if (isNew) await createQuickMessageConversation(asUser, { id, ...values })
    else await updateQuickMessageConversation(asUser, id, values)
    chats.changeUnfinished(id, ({ isNew: _, ...work }) => ({
      ...work,
      fields: work.fields.filter((field) => chats.find(id)?.[field] !== conversation[field]),
    }))
  }

  async function pushDeletion(asUser: string, id: string, { isNew }: Unfinished): Promise<void> {
    try {
      if (!isNew) await updateQuickMessageConversation(asUser, id, { archived: true })
    } catch (error) {
      if (!isQuickMessageConversationNotFoundError(error)) throw error
    }
    await chats.remove(id)
  }

  async function pushMessages(asUser: string, id: string): Promise<void> {
    const timeline = chats.timelineOf(id)
    await timeline.load()
    const waiting = new Set(chats.unfinishedOf(id)?.messages)
    const messages = timeline.value().filter((message) => waiting.has(message.id))
    const filled = messages.filter(({ body, attachments }) => body.trim() || attachments?.length)
    for (let start = 0; start < filled.length; start += MESSAGES_PER_REQUEST)
      await syncQuickMessageMessages(asUser, id, filled.slice(start, start + MESSAGES_PER_REQUEST))
    const unchanged = new Set(timeline.value())
    const done = new Set(messages.filter((message) => unchanged.has(message)).map((message) => message.id))
    chats.changeUnfinished(id, (work) => ({
      ...work,
      messages: work.messages.filter((messageId) => !done.has(messageId)),
    }))
  }

  return { push, pushSoon }
}

export type CloudPush = ReturnType<typeof createCloudPush>
