import type { ApiPage } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import { batch, createComputed, createEffect, createMemo, createSignal, on, onCleanup } from 'solid-js'
import { readListCache, writeListCache } from '../local/list-cache.ts'
import { type LogDetails, type LogLevel, messageOf } from './log.ts'

export const LIST_PAGE_SIZE = 20
/** How long a search text must rest before the service is asked. */
export const SEARCH_DEBOUNCE_MS = 250

export interface ListRecord {
  id: string
  updatedAt?: string
}

/** Where the records of a list come from, for example the tasks of one workflow. */
export interface ListSource<Item> {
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
  /** What is shown for a failure without a message. */
  failure: string
}

/** What a list with a chosen record has to do at certain moments. */
interface Moments {
  onReset?: () => void
  /** In the same update as the records of a page. */
  onPage?: () => void
  /** After the service's first page; the list counts as loading until it has ended. */
  afterFirstPage?: (stillCounts: () => boolean) => Promise<void>
}

/** A list of the cloud, read page by page. What was kept of it here shows at once, then comes the service's
 * answer. Only the newest question may change it, and what the user changed while it was on its way stays. */
export function createPagedList<Item extends ListRecord>(options: PagedListOptions<Item> & Moments) {
  const { sort, select = (items) => items, merge = mergeItems } = options
  const [items, setItems] = createSignal<Item[]>([])
  const [cursor, setCursor] = createSignal<string | null>(null)
  const [busy, setBusy] = createSignal<'first' | 'more'>()
  const [error, setError] = createSignal('')
  const [query, setQuery] = createSignal('')
  const [resets, countReset] = createSignal(0)
  const source = createMemo(options.source, undefined, { equals: (left, right) => left?.key === right?.key })

  const tickets = createTickets()
  let requests = 0
  let running = Promise.resolve()
  /** The question that the shown records answer; nothing while there are none. */
  let shown: { source: ListSource<Item>; query: string } | undefined
  /** Records changed here since the last question; nothing for one that left the list. */
  const changed = new Map<string, Item | undefined>()

  function clear(): void {
    tickets.cancel()
    shown = undefined
    changed.clear()
    batch(() => {
      setItems([])
      setCursor(null)
      setBusy(undefined)
      setError('')
      options.onReset?.()
    })
  }

  // Emptied before any effect can see the records of one place beside the name of another.
  createComputed(on(source, clear, { defer: true }))
  createEffect(
    on([source, resets, query], ([now, count], before) => {
      if (!now) return
      if (now !== before?.[0] || count !== before[1]) {
        now.log?.('info', 'context_changed', { query: query() })
        void start()
        return
      }
      const timer = setTimeout(start, SEARCH_DEBOUNCE_MS)
      onCleanup(() => clearTimeout(timer))
    }),
  )

  function start(append = false): Promise<void> {
    const now = source()
    if (now) running = load(now, append)
    return running
  }

  async function load(now: ListSource<Item>, append: boolean): Promise<void> {
    const stillCounts = tickets.take()
    // A further page belongs to the search that the list shows, also while another one is being typed.
    const text = append ? shown!.query : query()
    const isShown = shown?.source === now && shown.query === text
    const requestId = ++requests
    const log = (level: LogLevel, event: string, details: LogDetails) =>
      now.log?.(level, event, { requestId, ...details })
    changed.clear()
    batch(() => {
      setError('')
      setBusy(append ? 'more' : 'first')
    })
    log('info', 'load_started', { append, query: text })
    try {
      const cached =
        !isShown && now.cacheKey && (await readListCache<Item>(now.cacheKey(text)).catch(() => null))
      if (!stillCounts()) return
      if (cached) {
        log('info', 'load_cache_applied', {
          count: cached.items.length,
          nextCursor: Boolean(cached.nextCursor),
        })
        show(cached, false)
      }
      const page = await now.fetchPage({ limit: LIST_PAGE_SIZE, cursor: append ? cursor() : null, q: text })
      if (!stillCounts()) return
      show(page, append)
      save()
      if (!append) await options.afterFirstPage?.(stillCounts)
      log('info', 'load_finished', {
        count: page.items.length,
        mergedCount: items().length,
        nextCursor: Boolean(page.nextCursor),
      })
    } catch (error) {
      if (!stillCounts()) return
      log('error', 'load_failed', { message: messageOf(error) })
      setError(messageOf(error) || options.failure)
    } finally {
      if (stillCounts()) setBusy(undefined)
    }

    function show(page: Pick<ApiPage<Item>, 'items' | 'nextCursor'>, append: boolean): void {
      const added = withChanges(select(page.items), !append && !text.trim())
      shown = { source: now, query: text }
      batch(() => {
        setItems((current) => keepKnown(current, sort(append ? merge(current, added) : added)))
        setCursor(page.nextCursor)
        options.onPage?.()
      })
    }
  }

  /** A page may have been put together before a change that has been answered since. */
  function withChanges(page: Item[], withNew: boolean): Item[] {
    const current = page.flatMap((item) => (changed.has(item.id) ? (changed.get(item.id) ?? []) : item))
    if (!withNew) return current
    const listed = new Set(page.map(({ id }) => id))
    return [
      ...current,
      ...[...changed.values()].filter((item) => item !== undefined && !listed.has(item.id)),
    ] as Item[]
  }

  /** Writes are not waited for: without them the next start only shows an older list for a moment. */
  function save(): void {
    if (!shown?.source.cacheKey) return
    const { query } = shown
    const entry = { query, items: items(), nextCursor: cursor() }
    writeListCache(shown.source.cacheKey(query), entry).catch(() => {})
  }

  const find = (id: string) => items().find((item) => item.id === id)

  function change(id: string, record: Item | undefined, next: Item[]): void {
    changed.set(id, record)
    setItems(sort(next))
    save()
  }

  return {
    items,
    query,
    setQuery,
    hasMore: () => Boolean(cursor()),
    loading: () => busy() === 'first',
    loadingMore: () => busy() === 'more',
    error,
    setError,
    find,
    /** Asks for the first page again. */
    refresh: () => start(),
    /** Adds the next page, after the first one when that is still on its way. */
    async loadMore(): Promise<void> {
      const now = source()
      while (busy() === 'first' && source() === now) await running
      if (source() !== now || !cursor()) return
      await (busy() === 'more' ? running : start(true))
    },
    /** Takes over a record as the service has just answered it. A search gets no record that it has not found,
     * unless the user has just made it. Answers whether the record has left the list. */
    put(record: Item, isNew = false): boolean {
      const listed = find(record.id)
      // Of two answers that overtook each other the newer one stays.
      if (listed?.updatedAt && record.updatedAt && record.updatedAt < listed.updatedAt) return false
      const [visible] = select([record])
      if (visible && (listed || isNew || !shown?.query.trim()))
        change(record.id, visible, replaceOrAppend(items(), visible))
      else if (!visible) change(record.id, undefined, without(items(), record.id))
      return Boolean(listed && !visible)
    },
    drop(id: string): void {
      change(id, undefined, without(items(), id))
    },
    /** Empties the list, which then loads again when it still has a source. */
    reset(): void {
      clear()
      countReset((count) => count + 1)
    },
  }
}

/** The current records in their places, each replaced by the incoming one of the same id; then the new ones. */
export function mergeItems<Item extends { id: string }>(
  current: readonly Item[],
  incoming: readonly Item[],
): Item[] {
  const merged = new Map(current.map((item) => [item.id, item]))
  for (const item of incoming) merged.set(item.id, item)
  return [...merged.values()]
}

/** Replaces the record in its place, or puts a new one in front. */
export const replaceOrAppend = <Item extends { id: string }>(items: readonly Item[], record: Item): Item[] =>
  items.some(({ id }) => id === record.id)
    ? items.map((item) => (item.id === record.id ? record : item))
    : [record, ...items]

const without = <Item extends { id: string }>(items: readonly Item[], id: string): Item[] =>
  items.filter((item) => item.id !== id)

/** What has not changed stays the same object, so that nothing on the screen is built anew for it. */
function keepKnown<Item extends { id: string }>(current: Item[], next: Item[]): Item[] {
  const known = new Map(current.map((item) => [item.id, item]))
  const kept = next.map((item) => {
    const before = known.get(item.id)
    return before && JSON.stringify(before) === JSON.stringify(item) ? before : item
  })
  return kept.length === current.length && kept.every((item, index) => item === current[index])
    ? current
    : kept
}
