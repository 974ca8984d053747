import type { QuickMessage, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { batch } from 'solid-js'
import { ofTask, withoutTask } from '../lib/task-map.ts'
import { type LocalDocument, openDocument } from '../local/document.ts'
import { deleteLocalJson } from '../local/json-cache.ts'
import type {
  QueuedQuickMessageRequest,
  QuickMessageViewState,
  QuickMessageWorkspaceHistory,
} from './records.ts'
import {
  conversationFields,
  parseConversations,
  parseMessages,
  parseQueuedRequestsByConversation,
  parseQuickMessageViewState,
  parseUnfinished,
  parseWorkspaceHistory,
  type QueuedRequests,
  quickMessageConversationsCacheKey,
  quickMessageMessagesCacheKey,
  quickMessageQueuedRequestsCacheKey,
  quickMessageUnfinishedCacheKey,
  quickMessageViewStateCacheKey,
  quickMessageWorkspaceHistoryCacheKey,
  type Unfinished,
  type UnfinishedWork,
} from './stored.ts'

type Timeline = LocalDocument<readonly QuickMessage[]>

const SAVE_DEBOUNCE_MS = 350
const nothing: Unfinished = { fields: [], messages: [] }

/** One user's chats, as this machine keeps them. Whatever comes late can only reach the files of that user. */
export function openChats(userId: string) {
  const conversations = openDocument<readonly QuickMessageConversation[]>({
    key: quickMessageConversationsCacheKey(userId),
    parse: parseConversations,
    empty: [],
  })
  const queues = openDocument<QueuedRequests>({
    key: quickMessageQueuedRequestsCacheKey(userId),
    parse: parseQueuedRequestsByConversation,
    empty: {},
  })
  const unfinished = openDocument<UnfinishedWork>({
    key: quickMessageUnfinishedCacheKey(userId),
    parse: parseUnfinished,
    empty: {},
  })
  const view = openDocument<QuickMessageViewState>({
    key: quickMessageViewStateCacheKey(userId),
    parse: parseQuickMessageViewState,
    empty: { activeConversationId: '', pinnedConversationIds: [] },
  })
  const workspaceHistory = openDocument<QuickMessageWorkspaceHistory>({
    key: quickMessageWorkspaceHistoryCacheKey(userId),
    parse: parseWorkspaceHistory,
    empty: { localPaths: [], sshTargets: [], remotePaths: [] },
  })
  const files = [conversations, queues, unfinished, view, workspaceHistory]
  const timelines = new Map<string, Timeline>()

  const find = (id: string) => conversations.value().find((conversation) => conversation.id === id)

  function timelineOf(id: string): Timeline {
    const timeline =
      timelines.get(id) ??
      openDocument<readonly QuickMessage[]>({
        key: quickMessageMessagesCacheKey(userId, id),
        parse: parseMessages,
        empty: [],
        quietMs: SAVE_DEBOUNCE_MS,
      })
    timelines.set(id, timeline)
    return timeline
  }

  const unfinishedOf = (id: string) => ofTask(unfinished.value(), id)

  function changeUnfinished(id: string, change: (work: Unfinished) => Unfinished): void {
    unfinished.change((all) => {
      const work = change(ofTask(all, id) ?? nothing)
      const isDone = !(
        work.isNew ||
        work.isDeleted ||
        work.turn ||
        work.fields.length ||
        work.messages.length
      )
      return isDone ? withoutTask(all, id) : { ...all, [id]: work }
    })
  }

  const setQueue = (
    id: string,
    change: (queue: readonly QueuedQuickMessageRequest[]) => readonly QueuedQuickMessageRequest[],
  ) =>
    queues.change((all) => {
      const queue = change(ofTask(all, id) ?? [])
      return queue.length ? { ...all, [id]: queue } : withoutTask(all, id)
    })

  return {
    userId,
    conversations,
    queues,
    unfinished,
    view,
    workspaceHistory,
    find,
    timelineOf,
    unfinishedOf,
    changeUnfinished,
    setQueue,
    load: () => Promise.all(files.map((file) => file.load())),
    /** Changes a chat, and remembers what the cloud has to be told of it. */
    changeConversation(id: string, changes: Partial<QuickMessageConversation>): void {
      const before = find(id)
      // What stays the same is not told: it may have been changed on another machine.
      const changed = conversationFields.filter(
        (field) => Object.hasOwn(changes, field) && !areSame(before?.[field], changes[field]),
      )
      batch(() => {
        conversations.change((list) =>
          list.map((conversation) =>
            conversation.id === id ? { ...conversation, ...changes } : conversation,
          ),
        )
        changeUnfinished(id, (work) => ({
          ...work,
          fields: [...new Set([...work.fields, ...changed])],
        }))
      })
    },
    /** Nothing waits for a chat that is gone. */
    dropOrphanedQueues: () =>
      queues.change((all) => Object.fromEntries(Object.entries(all).filter(([id]) => find(id)))),
    /** Everything that is kept of a chat goes. */
    async remove(id: string): Promise<void> {
      batch(() => {
        conversations.change((list) => list.filter((conversation) => conversation.id !== id))
        unfinished.change((all) => withoutTask(all, id))
        setQueue(id, () => [])
        view.change((state) =>
          state.pinnedConversationIds.includes(id)
            ? { ...state, pinnedConversationIds: state.pinnedConversationIds.filter((pin) => pin !== id) }
            : state,
        )
      })
      const timeline = timelines.get(id)
      timelines.delete(id)
      await timeline?.save()
      await deleteLocalJson(quickMessageMessagesCacheKey(userId, id))
    },
    /** Before the page ends. */
    saveTimelines(): void {
      for (const timeline of timelines.values()) void timeline.save()
    },
  }
}

export type Chats = ReturnType<typeof openChats>

const areSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)
