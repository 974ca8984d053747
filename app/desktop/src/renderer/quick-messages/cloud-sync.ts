import type { QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { createLatest, createTickets } from '@quillmere/domain/order'
import { createSignal, type Setter, untrack } from 'solid-js'
import { isRefusal } from '../conversation/message-sync.ts'
import { messageOf } from '../lib/log.ts'
import { scheduleRendererTask } from '../lib/scheduler.ts'
import { createTaskMap } from '../lib/task-map.ts'
import type { Chats } from './chats.ts'
import {
  createQuickMessageConversation,
  isQuickMessageConversationNotFoundError,
  listQuickMessageConversations,
  listQuickMessageMessages,
  syncQuickMessageMessages,
  updateQuickMessageConversation,
} from './cloud-api.ts'
import { mergeMessageLists, refreshedConversations } from './merge.ts'
import { conversationFields, type Unfinished } from './stored.ts'

const MESSAGES_PER_REQUEST = 20
const RETRY_MS = 30_000

/** How much of a chat's history is here. */
export interface QuickMessagePagingState {
  loading: boolean
  loadingOlder: boolean
  /** Where the cloud's older messages begin. */
  nextCursor: string | null
}
const unread: QuickMessagePagingState = { loading: false, loadingOlder: false, nextCursor: null }

interface Options {
  /** Nothing while the user is signed out. */
  token: () => string | undefined
  setError: Setter<string>
}

/** Brings the chats of this machine and those of the cloud together. */
export function createCloudSync(chats: Chats, { token, setError }: Options) {
  const pages = createTaskMap<QuickMessagePagingState>()
  const pushes = new Map<string, (id: string) => Promise<void>>()
  const refreshes = createTickets()
  const [refreshing, setRefreshing] = createSignal(false)
  const report = (error: unknown, otherwise: string) => setError(messageOf(error) || otherwise)

  // To the cloud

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
    } catch (error) {
      report(error, 'Failed to sync quick messages.')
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

  // From the cloud

  /** Takes over the cloud's list. False when that failed or a newer request replaced it. */
  async function refreshConversations({ clearError = true } = {}): Promise<boolean> {
    const asUser = token()
    if (!asUser) return false
    const isNewest = refreshes.take()
    const before = untrack(chats.conversations.value)
    setRefreshing(true)
    if (clearError) setError('')
    try {
      const remote = await listAll(asUser)
      if (!isNewest()) return false
      chats.conversations.change((current) =>
        refreshedConversations({ before, current, remote, unfinished: chats.unfinished.value() }),
      )
      return true
    } catch (error) {
      if (isNewest()) report(error, 'Failed to load quick messages.')
      return false
    } finally {
      if (isNewest()) setRefreshing(false)
    }
  }

  /** A chat that is missing in the answer counts as deleted, so no page may be left out. */
  async function listAll(asUser: string): Promise<QuickMessageConversation[]> {
    const all = new Map<string, QuickMessageConversation>()
    let cursor: string | null = null
    do {
      const page = await listQuickMessageConversations(asUser, { cursor })
      for (const conversation of page.items) all.set(conversation.id, conversation)
      cursor = page.nextCursor
    } while (cursor)
    return [...all.values()]
  }

  const patchPage = (id: string, changes: Partial<QuickMessagePagingState>) =>
    pages.update(id, (page = unread) => ({ ...page, ...changes }))

  /** Reads pages until one is enough or none is left, and answers whether the last one had anything new. What the
   * cloud has not got yet stays as it is here. */
  async function readPages(
    asUser: string,
    id: string,
    start: string | null,
    isEnough: (page: { hasNew: boolean; hasKnown: boolean }) => boolean,
  ): Promise<boolean> {
    let cursor = start
    let page = { hasNew: false, hasKnown: false }
    do {
      const { items, nextCursor } = await listQuickMessageMessages(asUser, id, cursor)
      if (!chats.find(id)) return false
      const timeline = chats.timelineOf(id)
      const known = new Set(timeline.value().map((message) => message.id))
      const newer = new Set(chats.unfinishedOf(id)?.messages)
      const news = items.filter((message) => !newer.has(message.id))
      timeline.change((messages) => mergeMessageLists(messages, news))
      const knownCount = items.filter((message) => known.has(message.id)).length
      page = { hasNew: knownCount < items.length, hasKnown: knownCount > 0 }
      cursor = nextCursor
      patchPage(id, { nextCursor })
    } while (cursor && !isEnough(page))
    return page.hasNew
  }

  /** Shows what is kept of a chat, and then what the cloud has that is newer. */
  async function hydrateMessages(id: string): Promise<void> {
    if (pages.get(id)?.loading || !chats.find(id)) return
    patchPage(id, { loading: true })
    try {
      const timeline = chats.timelineOf(id)
      await timeline.load()
      const isKnown = timeline.value().length > 0
      const asUser = token()
      // Nothing may be missing between the news and what was known.
      if (asUser && !chats.unfinishedOf(id)?.isNew)
        await readPages(asUser, id, null, ({ hasKnown }) => hasKnown || !isKnown)
    } catch (error) {
      const isGone = isQuickMessageConversationNotFoundError(error)
      // What the user has written meanwhile is nowhere else.
      if (isGone && !chats.unfinishedOf(id)?.messages.length) await chats.remove(id)
      else report(error, 'Failed to load quick message history.')
    } finally {
      if (chats.find(id)) patchPage(id, { loading: false })
      else pages.delete(id)
    }
  }

  /** Answers whether there was anything. */
  async function loadOlderMessages(id: string): Promise<boolean> {
    const { loading, loadingOlder, nextCursor } = pages.get(id) ?? unread
    const asUser = token()
    if (!asUser || loading || loadingOlder || !nextCursor) return false
    patchPage(id, { loadingOlder: true })
    try {
      return await readPages(asUser, id, nextCursor, ({ hasNew }) => hasNew)
    } catch (error) {
      report(error, 'Failed to load earlier quick message history.')
      return false
    } finally {
      if (chats.find(id)) patchPage(id, { loadingOlder: false })
    }
  }

  return {
    push,
    pushSoon,
    refreshing,
    refreshConversations,
    pageOf: (id: string) => pages.get(id) ?? unread,
    hydrateMessages,
    loadOlderMessages,
  }
}

export type CloudSync = ReturnType<typeof createCloudSync>
