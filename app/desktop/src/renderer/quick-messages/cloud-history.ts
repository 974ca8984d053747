import type { QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import { createSignal, untrack } from 'solid-js'
import { messageOf } from '../lib/log.ts'
import { createTaskMap } from '../lib/task-map.ts'
import type { Chats } from './chats.ts'
import {
  isQuickMessageConversationNotFoundError,
  listQuickMessageConversations,
  listQuickMessageMessages,
} from './cloud-api.ts'
import type { CloudOptions } from './cloud-push.ts'
import { mergeMessageLists, refreshedConversations } from './merge.ts'

/** How much of a chat's history is here. */
interface QuickMessagePagingState {
  loading: boolean
  loadingOlder: boolean
  /** Where the cloud's older messages begin. */
  nextCursor: string | null
}
const unread: QuickMessagePagingState = { loading: false, loadingOlder: false, nextCursor: null }

/** Takes over what the cloud has of the chats, also from other machines. */
export function createCloudHistory(chats: Chats, { token, setError }: CloudOptions) {
  const pages = createTaskMap<QuickMessagePagingState>()
  const refreshes = createTickets()
  const [refreshingConversations, setRefreshing] = createSignal(false)
  const report = (error: unknown, otherwise: string) => setError(messageOf(error) || otherwise)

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
      chats.dropOrphanedQueues()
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
   * cloud has not got yet stays as it is here. A page reaches the known when its oldest message is known: a newer one
   * may have been written here while others came in elsewhere. */
  async function readPages(
    asUser: string,
    id: string,
    start: string | null,
    isEnough: (page: { hasNew: boolean; reachesKnown: boolean }) => boolean,
  ): Promise<boolean> {
    let cursor = start
    let page = { hasNew: false, reachesKnown: false }
    do {
      const { items, nextCursor } = await listQuickMessageMessages(asUser, id, cursor)
      if (!chats.find(id)) return false
      const timeline = chats.timelineOf(id)
      const known = new Set(timeline.value().map((message) => message.id))
      const newer = new Set(chats.unfinishedOf(id)?.messages)
      const news = items.filter((message) => !newer.has(message.id))
      timeline.change((messages) => mergeMessageLists(messages, news))
      const isKnown = items.map((message) => known.has(message.id))
      page = { hasNew: isKnown.includes(false), reachesKnown: isKnown[0] === true }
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
        await readPages(asUser, id, null, ({ reachesKnown }) => reachesKnown || !isKnown)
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
    refreshingConversations,
    refreshConversations,
    pageOf: (id: string) => pages.get(id) ?? unread,
    hydrateMessages,
    loadOlderMessages,
  }
}
