import { untrack } from 'solid-js'
import { logRendererEvent, messageOf } from '../lib/log.ts'
import { createTaskMap, ofTask } from '../lib/task-map.ts'
import { type LocalDocument, openDocument } from '../local/document.ts'
import { deleteLocalJson, readLocalJson } from '../local/json-cache.ts'
import { changeSession, newSession, type TaskAgentSession } from './agent-session.ts'
import { mergeTaskMessageList } from './merge.ts'
import { isRecord } from './stored-checks.ts'
import {
  parseSessions,
  parseTaskMessages,
  type TaskAgentSessions,
  taskAgentMessagesCacheKey,
  taskAgentSessionsCacheKey,
  taskAgentStateCacheKey,
  tasksAtWork,
  withoutRunningOperation,
} from './stored-conversations.ts'
import type { TaskChatItem, TaskTimelineItem } from './timeline.ts'

export const SAVE_DEBOUNCE_MS = 350
const LOCAL_MESSAGE_PAGE_SIZE = 30

/** How much of a stored conversation is shown. */
export interface LocalMessagePageState {
  /** The file has been read. */
  hydrated: boolean
  loading: boolean
  hasOlder: boolean
  /** Where the shown part begins, while there is more before it. */
  oldestId?: string
}

type Timeline = LocalDocument<TaskTimelineItem[]>

/** The conversations of one user. Whatever comes late can only reach the files of that user. */
export function openUserConversations(userId: string) {
  let interrupted: readonly string[] = []
  const sessionsFile = openDocument<{ sessions: TaskAgentSessions }>({
    key: taskAgentSessionsCacheKey(userId),
    parse(stored) {
      if (!isRecord(stored)) return null
      interrupted = tasksAtWork(stored.sessions)
      return { sessions: parseSessions(stored.sessions) }
    },
    empty: { sessions: {} },
    quietMs: SAVE_DEBOUNCE_MS,
  })
  const timelines = new Map<string, Timeline>()
  const pages = createTaskMap<LocalMessagePageState>()
  /** Answers that are being written. They are part of the conversation once they are complete. */
  const streams = createTaskMap<TaskChatItem>()
  /** Tasks whose last turn has ended here. */
  const ended = new Set<string>()

  function timelineOf(taskId: string): Timeline {
    const timeline =
      timelines.get(taskId) ??
      openDocument<TaskTimelineItem[]>({
        key: taskAgentMessagesCacheKey(userId, taskId),
        parse: (stored) => parseTaskMessages(stored).map(withoutRunningOperation),
        empty: [],
        quietMs: SAVE_DEBOUNCE_MS,
      })
    timelines.set(taskId, timeline)
    return timeline
  }

  // Conversations

  function shownItems(taskId: string): TaskTimelineItem[] {
    const items = timelineOf(taskId).value()
    const page = pages.get(taskId)
    // The file may have been read a moment before its page is known.
    if (!page || page.loading) return items.slice(-LOCAL_MESSAGE_PAGE_SIZE)
    return items.slice(Math.max(0, placeOf(page.oldestId, items)))
  }

  const placeOf = (id: string | undefined, items: TaskTimelineItem[]) =>
    id === undefined ? 0 : items.findIndex((item) => item.id === id)

  const pageFrom = (start: number, items: TaskTimelineItem[]) =>
    start > 0 ? { hasOlder: true, oldestId: items[start]!.id } : { hasOlder: false }

  /** Reads the conversation and shows its newest page. */
  async function hydrate(taskId: string): Promise<void> {
    const known = untrack(() => pages.get(taskId))
    if (known?.hydrated) return
    const timeline = timelineOf(taskId)
    // Whoever asked first tells of a failure.
    if (known?.loading) return timeline.load().catch(() => {})
    pages.set(taskId, { hydrated: false, loading: true, hasOlder: false })
    const hydrated = await timeline.load().then(
      () => true,
      (error) => {
        log('read_local_failed', { taskId, message: messageOf(error) })
        return false
      },
    )
    const items = untrack(timeline.value)
    const start = hydrated ? items.length - LOCAL_MESSAGE_PAGE_SIZE : 0
    pages.set(taskId, { hydrated, loading: false, ...pageFrom(start, items) })
  }

  /** Shows one page more, and answers whether there was one. */
  function showOlder(taskId: string): boolean {
    const page = untrack(() => pages.get(taskId))
    if (!page?.hasOlder) return false
    const items = untrack(timelineOf(taskId).value)
    const start = placeOf(page.oldestId, items) - LOCAL_MESSAGE_PAGE_SIZE
    pages.set(taskId, { hydrated: true, loading: false, ...pageFrom(start, items) })
    return true
  }

  // Sessions

  const sessionOf = (taskId: string): TaskAgentSession | undefined =>
    ofTask(sessionsFile.value().sessions, taskId)

  /** The changes are made to the stored session as soon as it is known. */
  function changeSessionOf(
    taskId: string,
    changes: (session: TaskAgentSession) => Partial<TaskAgentSession>,
  ): TaskAgentSession {
    const fresh = newSession(taskId)
    sessionsFile.change((current) => {
      const held = ofTask(current.sessions, taskId)
      const session = held ?? fresh
      const next = changeSession(session, changes(session))
      return next === held ? current : { sessions: { ...current.sessions, [taskId]: next } }
    })
    return untrack(() => sessionOf(taskId))!
  }

  // Files

  let loading: Promise<void> | undefined
  /** Answers the tasks whose turn had not ended when the page before this one did. */
  async function load(): Promise<readonly string[]> {
    loading ??= sessionsFile
      .load()
      .then(migrateLegacyTaskAgentState)
      .catch((error) => {
        loading = undefined
        log('load_sessions_failed', { message: messageOf(error) })
      })
    await loading
    return interrupted
  }

  /** Older versions kept everything in one file. It goes once all of it is in its new places, where newer entries
   * win. */
  async function migrateLegacyTaskAgentState(): Promise<void> {
    const key = taskAgentStateCacheKey(userId)
    const state = await readLocalJson(key, (stored) => (isRecord(stored) ? stored : null), {})
    const sessions = parseSessions(state.sessions)
    const messages = Object.entries(isRecord(state.messages) ? state.messages : {}).filter(([, items]) =>
      Array.isArray(items),
    )
    if (Object.keys(sessions).length + messages.length === 0) return
    sessionsFile.change((current) => ({ sessions: { ...sessions, ...current.sessions } }))
    for (const [taskId, stored] of messages)
      timelineOf(taskId).change((current) => {
        const ids = new Set(current.map(({ id }) => id))
        const older = parseTaskMessages(stored).filter(({ id }) => !ids.has(id))
        return older.length ? mergeTaskMessageList(older, current) : current
      })
    if (await save()) await deleteLocalJson(key)
  }

  /** Answers whether everything is on disk. */
  async function save(): Promise<boolean> {
    const saved = await Promise.all([sessionsFile, ...timelines.values()].map((file) => file.save()))
    return saved.every(Boolean)
  }

  return {
    userId,
    load,
    save,
    pages,
    streams,
    ended,
    shownItems,
    changeItems: (taskId: string, change: (items: TaskTimelineItem[]) => TaskTimelineItem[]) =>
      timelineOf(taskId).change(change),
    hydrate,
    showOlder,
    sessionOf,
    changeSessionOf,
    /** Leaves what is stored and forgets how it was shown. */
    close() {
      pages.clear()
      streams.clear()
      ended.clear()
    },
  }
}
export type UserConversations = ReturnType<typeof openUserConversations>

const log = (event: string, details: Record<string, unknown>) =>
  logRendererEvent('warn', 'agent.messages', event, details)
