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
/** Delay between the last change of a search text and the request. */
const SEARCH_DEBOUNCE_MS = 250

/** Source of a list's records, for example the tasks of one workflow. */
interface ListSource<Item> {
  /** Identifies the list. When the key changes, the records of the old list are discarded. */
  key: string
  fetchPage: (page: { limit: number; cursor: string | null; q: string }) => Promise<ApiPage<Item>>
  /** Returns the name of the cache file that is shown until the service has responded. */
  cacheKey?: (query: string) => string
  log?: (level: LogLevel, event: string, details: LogDetails) => void
}

export interface PagedListOptions<Item> {
  source: () => ListSource<Item> | undefined
  sort: (items: readonly Item[]) => Item[]
  /** Returns the records as this list shows them, without those that do not belong in it. */
  select?: (items: Item[]) => Item[]
  /** Merges a further page into the list. */
  merge?: (current: Item[], incoming: Item[]) => Item[]
  /** Default values for fields that a cached record lacks, for example after an update of the application. */
  blank?: Item
  /** Message for an error without a text of its own. */
  failure: string
  /** Adds records that the first page lacks. The list counts as loading until the promise settles. */
  complete?: (page: readonly Item[], stillCounts: () => boolean) => Promise<void>
}

interface Question<Item> {
  source: ListSource<Item>
  query: string
}
/** The loaded pages of a search, with the user's changes. */
type Answer<Item> = Question<Item> &
  Pick<ApiPage<Item>, 'items' | 'nextCursor'> & {
    /** Number of records from loaded pages. Other records were added individually. */
    brought: number
  }
interface Load<Item> extends Question<Item> {
  id: number
  /** True if this load adds a further page. */
  append: boolean
  /** True for an automatic refresh. It shows neither a loading state nor errors, only changed records. */
  isQuiet: boolean
  state: 'running' | 'done' | 'failed'
  /** Set once the service has responded. The cached list is older and must not replace the response. */
  isAnswered?: true
  /** The user's changes since the load began. The response may not contain them yet. */
  changes: RecentChanges<Item>
  /** Error of this load, or of a change that was sent after it. */
  error?: unknown
}

/** A list of the cloud that is loaded page by page. Holds the search, its loaded pages, and the user's changes since.
 * The cached list is shown until the service has responded. */
export function createPagedList<Item extends ListRecord>(options: PagedListOptions<Item>) {
  const { sort, select = (items) => items, merge = mergeItems } = options
  const source = createMemo(options.source, undefined, { equals: (left, right) => left?.key === right?.key })
  const [query, setQuery] = createSignal('')
  const [answer, setAnswer] = createSignal<Answer<Item>>()
  const [newestLoad, setLoad] = createSignal<Load<Item> | undefined>(undefined, { equals: false })
  const [notice, setNotice] = createSignal<{ source: unknown; message: string }>()

  /** Returns the value if it belongs to the current source, otherwise `undefined`. */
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
    // A further page belongs to the search that the list shows, even if the user is already typing another one.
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
    /** Cursors that were already requested. If the service returns one again, the list ends there. */
    const asked = new Set<string | null>()
    const read = async (cursor: string | null) => {
      asked.add(cursor)
      const page = await now.fetchPage({ limit: LIST_PAGE_SIZE, cursor, q })
      return asked.has(page.nextCursor) ? { ...page, nextCursor: null } : page
    }

    const isKnown = shown()?.query === q
    /** After an outage, load as many records as before, so that the user keeps the scroll position. Load at least one,
     * because some pages contain no record for this list. */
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
      // Complete the records before they are shown, so that no visible record disappears for a moment.
      if (isQuiet) await options.complete?.(page.items, stillCounts)
      if (!stillCounts()) return
      if (isQuiet && isUnreachableNotice(error())) setError('')
      const before = items()
      const counts = show(load, page)
      // Automatic refreshes run every minute while the window is open. Save and log them only if something has changed.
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

    /** Shows the cached list, unless the service has already responded. An unreadable file is only logged. */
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

  /** Writes the cache file without waiting. If that fails, the next start only shows an older list for a moment. */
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
        // Clear the error now, not after the delay: an action of the user may fail in the meantime.
        setError('')
        const timer = setTimeout(() => {
          if (here(newestLoad())?.query !== text) void ask()
        }, SEARCH_DEBOUNCE_MS)
        onCleanup(() => clearTimeout(timer))
      },
      { defer: true },
    ),
  )
  // After an outage, load only what has failed or may have changed, so that the user keeps the scroll position.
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
    // Before the first page has been loaded, the list is incomplete and must not be cached.
    if (before) save()
  }
  const drop = (id: string) => change(id, undefined, withoutItem(items(), id))

  /** Rethrows the error of a change. If the response was lost, the list is reloaded after the outage, because the
   * change may have been made. */
  function doubt(error: unknown): never {
    const last = here(newestLoad())
    if (last && error instanceof CloudUnreachableError) last.error = error
    throw error
  }

  return {
    /** The source of the current list. Changes whenever another list is shown. */
    source,
    here,
    items,
    /** True once the service or the cache has returned the list. */
    isKnown: () => Boolean(shown()),
    query,
    setQuery,
    hasMore: () => Boolean(shown()?.nextCursor),
    /** True if the whole list has been loaded and does not contain the record. */
    lacks(id: string): boolean {
      const isWhole = shown()?.query.trim() === '' && !shown()?.nextCursor
      return isWhole && here(newestLoad())?.state === 'done' && !find(id)
    },
    /** True while the shown records belong to an earlier search. */
    outdated: () => (shown()?.query ?? query()) !== query(),
    loading: () => isRunning(false),
    loadingMore: () => isRunning(true),
    error,
    setError,
    find,
    doubt,
    /** Loads the first page again. */
    refresh(): Promise<void> {
      setError('')
      return ask()
    },
    /** Reloads the shown records without a loading state. The user keeps the scroll position. */
    async lookAgain(): Promise<void> {
      if (here(newestLoad())?.state !== 'running') await ask(false, true, true)
    },
    /** Loads the next page. If the first page is still loading, waits for it. */
    async loadMore(): Promise<void> {
      const now = source()
      while (isRunning(false) && source() === now) await running
      if (source() !== now || !shown()?.nextCursor) return
      if (isRunning(true)) return running
      setError('')
      await ask(true)
    },
    /** Applies a record that the service has just returned. During a search, a record that was not found is added only
     * if the user has just created it. Returns true if the record has left the list. */
    put(record: Item, isNew = false): boolean {
      const listed = find(record.id)
      // If two responses arrive in the wrong order, keep the newer record.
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
