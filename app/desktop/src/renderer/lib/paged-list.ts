import type { ApiPage } from '@quillmere/domain/cloud-records'
import { createTickets } from '@quillmere/domain/order'
import { batch, createComputed, createEffect, createMemo, createSignal, on, onCleanup } from 'solid-js'
import { readListCache, writeListCache } from '../local/list-cache.ts'
import {
  createRecentChanges,
  keepKnown,
  type ListRecord,
  mergeItems,
  replaceOrAppend,
  withoutItem,
} from './list-records.ts'
import { type LogDetails, type LogLevel, messageOf } from './log.ts'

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
  /** What is shown for a failure without a message. */
  failure: string
}

interface Question<Item> {
  source: ListSource<Item>
  query: string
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
  let shown: Question<Item> | undefined
  /** Since the last question. */
  const changes = createRecentChanges<Item>()

  function clear(): void {
    tickets.cancel()
    shown = undefined
    changes.forget()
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
      // Not only when the pause is over: something the user has done may fail meanwhile.
      setError('')
      const timer = setTimeout(ask, SEARCH_DEBOUNCE_MS)
      onCleanup(() => clearTimeout(timer))
    }),
  )

  function start(append = false): Promise<void> {
    setError('')
    return ask(append)
  }

  function ask(append = false): Promise<void> {
    const now = source()
    if (now) running = load(now, append)
    return running
  }

  async function load(now: ListSource<Item>, append: boolean): Promise<void> {
    const stillCounts = tickets.take()
    // A further page belongs to the search that the list shows, also while another one is being typed.
    const question = { source: now, query: append ? shown!.query : query() }
    const requestId = ++requests
    const log = (level: LogLevel, event: string, details: LogDetails) =>
      now.log?.(level, event, { requestId, ...details })
    changes.forget()
    setBusy(append ? 'more' : 'first')
    log('info', 'load_started', { append, query: question.query })
    try {
      const cached = await readCache(question)
      if (!stillCounts()) return
      if (cached) log('info', 'load_cache_applied', show(question, cached, false))
      const page = await now.fetchPage({
        limit: LIST_PAGE_SIZE,
        cursor: append ? cursor() : null,
        q: question.query,
      })
      if (!stillCounts()) return
      const counts = show(question, page, append)
      save()
      if (!append) await options.afterFirstPage?.(stillCounts)
      log('info', 'load_finished', { ...counts, mergedCount: items().length })
    } catch (error) {
      if (!stillCounts()) return
      log('error', 'load_failed', { message: messageOf(error) })
      setError(messageOf(error) || options.failure)
    } finally {
      if (stillCounts()) setBusy(undefined)
    }
  }

  /** Nothing where the list shows the answer to this question already: that is newer. */
  async function readCache({ source, query }: Question<Item>) {
    if (!source.cacheKey || (shown?.source === source && shown.query === query)) return null
    return readListCache<Item>(source.cacheKey(query)).catch(() => null)
  }

  function show(
    question: Question<Item>,
    page: Pick<ApiPage<Item>, 'items' | 'nextCursor'>,
    append: boolean,
  ) {
    const found = select(page.items)
    const current = changes.layOver(found)
    if (!append && !question.query.trim()) current.push(...changes.missingIn(found))
    shown = question
    batch(() => {
      setItems((before) => keepKnown(before, sort(append ? merge(before, current) : current)))
      setCursor(page.nextCursor)
      options.onPage?.()
    })
    return { count: found.length, nextCursor: Boolean(page.nextCursor) }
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
    changes.note(id, record)
    setItems((before) => keepKnown(before, sort(next)))
    save()
  }
  const drop = (id: string) => change(id, undefined, withoutItem(items(), id))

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
      if (!visible) drop(record.id)
      else if (listed || isNew || !shown?.query.trim())
        change(record.id, visible, replaceOrAppend(items(), visible))
      return Boolean(listed && !visible)
    },
    drop,
    /** Empties the list, which then loads again when it still has a source. */
    reset(): void {
      clear()
      countReset((count) => count + 1)
    },
  }
}
