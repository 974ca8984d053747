import type { ApiPage } from '@quillmere/domain/cloud-records'
import { createEffect, createMemo, createSignal, on, onCleanup } from 'solid-js'
import { type LogDetails, type LogLevel, messageOf } from '../lib/log.ts'
import { readListCache, writeListCache } from '../storage/list-cache.ts'
import { CloudUnreachableError, cloudReturns, isUnreachableNotice } from './client.ts'
import {
  applyRecentChanges,
  type ListRecord,
  mergeItems,
  type RecentChanges,
  replaceOrAppend,
  reuseUnchanged,
  withoutItem,
} from './list-records.ts'

const LIST_PAGE_SIZE = 20
/** How long a search text must rest before the service is asked. */
const SEARCH_DEBOUNCE_MS = 250

/** Where the records of a list come from, for example the tasks of one workflow. */
interface ListSource<Item> {
  /** Another key is another list: nothing of the old one stays. */
  key: string
  fetchPage: (page: { limit: number; cursor: string | null; q: string }) => Promise<ApiPage<Item>>
  /** The local file that shows the list until the service has answered. */
  cacheKey?: (query: string) => string
  log?: (level: LogLevel, event: string, details: LogDetails) => void
}

export interface PagedListOptions<Item> {
  source: () => ListSource<Item> | undefined
  sort: (items: readonly Item[]) => Item[]
  /** The records as this list shows them, without those that do not belong in it. */
  select?: (items: Item[]) => Item[]
  /** Adds a further page. */
  merge?: (current: Item[], incoming: Item[]) => Item[]
  /** Fills in what a kept record lacks, as after an update of the application. */
  blank?: Item
  /** What is shown for a failure without a message. */
  failure: string
  /** Adds what a first page of the service lacks; the list counts as loading until that has ended. */
  complete?: (page: readonly Item[], stillCounts: () => boolean) => Promise<void>
}

interface Question<Item> {
  source: ListSource<Item>
  query: string
}
/** The pages read for a question, with the user's changes. */
type Answer<Item> = Question<Item> &
  Pick<ApiPage<Item>, 'items' | 'nextCursor'> & {
    /** How many the pages have brought. Others were added one by one. */
    brought: number
  }
interface Load<Item> extends Question<Item> {
  id: number
  /** For a further page. */
  append: boolean
  /** Nobody has asked for it: it shows only by what has changed. */
  isQuiet: boolean
  state: 'running' | 'done' | 'failed'
  /** By the service. What was kept here is older. */
  isAnswered?: true
  /** What the user has changed since; the answer may not have it in it yet. */
  changes: RecentChanges<Item>
  /** Of the load, or of a change that was sent since. */
  error?: unknown
}

/** A list of the cloud, read page by page: a question, the pages read for it, and what the user has changed since.
 * What was kept of it here is shown until the service has answered. */
export function createPagedList<Item extends ListRecord>(options: PagedListOptions<Item>) {
  const { sort, select = (items) => items, merge = mergeItems } = options
  const source = createMemo(options.source, undefined, { equals: (left, right) => left?.key === right?.key })
  const [query, setQuery] = createSignal('')
  const [answer, setAnswer] = createSignal<Answer<Item>>()
  const [newestLoad, setLoad] = createSignal<Load<Item> | undefined>(undefined, { equals: false })
  const [notice, setNotice] = createSignal<{ source: unknown; message: string }>()

  /** What belongs to another place is not there any more. */
  const here = <Value extends { source: unknown }>(value: Value | undefined) =>
    value?.source === source() ? value : undefined
  const shown = createMemo(() => here(answer()))
  const none: Item[] = []
  const items = createMemo(() => shown()?.items ?? none)
  const isRunning = (append: boolean) => {
    const load = here(newestLoad())
    return load?.state === 'running' && load.append === append && !load.isQuiet
  }
  const error = () => here(notice())?.message ?? ''
  const setError = (message: string): void => void setNotice({ source: source(), message })

  let loads = 0
  let running = Promise.resolve()

  function ask(append = false, again = false, isQuiet = false): Promise<void> {
    const now = source()
    if (!now) return Promise.resolve()
    // A further page belongs to the search that the list shows, also while another one is being typed.
    const question = { source: now, query: append ? shown()!.query : query() }
    running = run({ ...question, id: ++loads, append, isQuiet, state: 'running', changes: new Map() }, again)
    return running
  }

  async function run(load: Load<Item>, again: boolean): Promise<void> {
    const { source: now, query: q, append, isQuiet } = load
    const stillCounts = () => here(newestLoad()) === load
    const end = (state: Load<Item>['state']) => {
      load.state = state
      if (stillCounts()) setLoad(load)
    }
    const log = (level: LogLevel, event: string, details: LogDetails) =>
      now.log?.(level, event, { requestId: load.id, ...details })
    /** A cursor that comes twice leads nowhere. */
    const asked = new Set<string | null>()
    const read = async (cursor: string | null) => {
      asked.add(cursor)
      const page = await now.fetchPage({ limit: LIST_PAGE_SIZE, cursor, q })
      return asked.has(page.nextCursor) ? { ...page, nextCursor: null } : page
    }

    const isKnown = shown()?.query === q
    /** A reader who has gone on while the cloud was out of reach keeps the place. Some pages have nothing for this list. */
    const wanted = Math.max(1, again && !append && isKnown ? shown()!.brought : 0)
    setLoad(load)
    if (!isQuiet) log('info', 'load_started', { append, query: q })
    if (!isKnown) void showKept()
    try {
      let page = await read(append ? shown()!.nextCursor : null)
      while (stillCounts() && page.nextCursor && select(page.items).length < wanted) {
        const next = await read(page.nextCursor)
        page = { ...next, items: mergeItems(page.items, next.items) }
      }
      if (!stillCounts()) return
      load.isAnswered = true
      // Nothing that the reader sees may go, and come again a moment later.
      if (isQuiet) await options.complete?.(page.items, stillCounts)
      if (!stillCounts()) return
      if (isQuiet && isUnreachableNotice(error())) setError('')
      const before = items()
      const counts = show(load, page)
      // A timer asks every minute, for as long as the window is open.
      const isNew = !isQuiet || items() !== before
      if (isNew) save()
      if (!append && !isQuiet) await options.complete?.(items(), stillCounts)
      if (isNew) log('info', 'load_finished', { ...counts, mergedCount: items().length })
      end('done')
    } catch (error) {
      if (!stillCounts()) return
      log('error', 'load_failed', { message: messageOf(error) })
      load.error = error
      end('failed')
      if (!isQuiet) setError(messageOf(error) || options.failure)
    }

    /** Never in the way of the service's answer, whatever the file holds. */
    async function showKept(): Promise<void> {
      if (!now.cacheKey) return
      try {
        const kept = await readListCache<Item>(now.cacheKey(q), q, options.blank)
        if (kept && stillCounts() && !load.isAnswered) log('info', 'load_cache_applied', show(load, kept))
      } catch (error) {
        log('warn', 'load_cache_failed', { message: messageOf(error) })
      }
    }
  }

  function show(load: Load<Item>, page: Pick<ApiPage<Item>, 'items' | 'nextCursor'>) {
    const { source, query, append, changes } = load
    const found = select(page.items)
    const current = applyRecentChanges(found, changes, !append && !query.trim())
    const next = sort(append ? merge(items(), current) : current)
    const brought = found.length + (append ? shown()!.brought : 0)
    setAnswer({ source, query, items: reuseUnchanged(items(), next), nextCursor: page.nextCursor, brought })
    return { count: found.length, nextCursor: Boolean(page.nextCursor) }
  }

  /** Writes are not waited for: without them the next start only shows an older list for a moment. */
  function save(): void {
    const { source, brought: _, ...entry } = shown()!
    if (source.cacheKey) writeListCache(source.cacheKey(entry.query), entry).catch(() => {})
  }

  createEffect(
    on(source, (now) => {
      now?.log?.('info', 'context_changed', { query: query() })
      void ask()
    }),
  )
  createEffect(
    on(
      query,
      (text) => {
        // Not only when the pause is over: something the user has done may fail meanwhile.
        setError('')
        const timer = setTimeout(() => {
          if (here(newestLoad())?.query !== text) void ask()
        }, SEARCH_DEBOUNCE_MS)
        onCleanup(() => clearTimeout(timer))
      },
      { defer: true },
    ),
  )
  // Only what has failed, or may have changed: whoever reads on in a list must not lose the place.
  createEffect(
    on(
      cloudReturns,
      () => {
        if (isUnreachableNotice(error())) setError('')
        const last = here(newestLoad())
        if (last?.error instanceof CloudUnreachableError)
          void ask(last.append && last.state === 'failed', true)
      },
      { defer: true },
    ),
  )

  const find = (id: string) => items().find((item) => item.id === id)

  function change(id: string, record: Item | undefined, next: Item[]): void {
    const now = source()
    if (!now) return
    here(newestLoad())?.changes.set(id, record)
    const before = shown()
    setAnswer({
      source: now,
      query: before?.query ?? query(),
      items: reuseUnchanged(items(), sort(next)),
      nextCursor: before?.nextCursor ?? null,
      brought: before?.brought ?? 0,
    })
    // Before the first page this is not the list yet.
    if (before) save()
  }
  const drop = (id: string) => change(id, undefined, withoutItem(items(), id))

  /** Passes on why a change in the cloud failed. Without its answer nobody knows whether it was made, until the list is
   * read again. */
  function doubt(error: unknown): never {
    const last = here(newestLoad())
    if (last && error instanceof CloudUnreachableError) last.error = error
    throw error
  }

  return {
    /** Changes with every other list that is shown here. */
    source,
    here,
    items,
    /** Whether anybody has said yet what is in the list. */
    isKnown: () => Boolean(shown()),
    query,
    setQuery,
    hasMore: () => Boolean(shown()?.nextCursor),
    /** The service has told of all that there is, and a record was not among it. */
    lacks(id: string): boolean {
      const isWhole = shown()?.query.trim() === '' && !shown()?.nextCursor
      return isWhole && here(newestLoad())?.state === 'done' && !find(id)
    },
    /** What is shown was found by an earlier search. */
    outdated: () => (shown()?.query ?? query()) !== query(),
    loading: () => isRunning(false),
    loadingMore: () => isRunning(true),
    error,
    setError,
    find,
    doubt,
    /** Asks for the first page again. */
    refresh(): Promise<void> {
      setError('')
      return ask()
    },
    /** Reads again what is shown, without a word to the reader, who keeps the place. */
    async lookAgain(): Promise<void> {
      if (here(newestLoad())?.state !== 'running') await ask(false, true, true)
    },
    /** Adds the next page, after the first one when that is still on its way. */
    async loadMore(): Promise<void> {
      const now = source()
      while (isRunning(false) && source() === now) await running
      if (source() !== now || !shown()?.nextCursor) return
      if (isRunning(true)) return running
      setError('')
      await ask(true)
    },
    /** Takes over a record as the service has just answered it. A search gets no record that it has not found,
     * unless the user has just made it. Answers whether the record has left the list. */
    put(record: Item, isNew = false): boolean {
      const listed = find(record.id)
      // Of two answers that overtook each other the newer one stays.
      if (Date.parse(record.updatedAt ?? '') < Date.parse(listed?.updatedAt ?? '')) return false
      const [visible] = select([record])
      if (!visible) drop(record.id)
      else if (listed || isNew || !shown()?.query.trim())
        change(record.id, visible, replaceOrAppend(items(), visible))
      return Boolean(listed && !visible)
    },
    drop,
  }
}
