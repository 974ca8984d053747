import { type Accessor, batch, createMemo, createSignal } from 'solid-js'
import { ApiRequestError } from '../cloud/client.ts'
import type { ListRecord } from './list-records.ts'
import { createPagedList, type PagedListOptions } from './paged-list.ts'

interface ChoiceOptions<Item> {
  /** The id of the record that was open here last, or an empty text. Without it that is the one open now. */
  recall?: () => string
  remember?: (id: string) => void
  forget?: (id: string) => void
  /** Reads one record that the list does not show. */
  fetchOne: (id: string) => Promise<Item>
  /** The record to open where nothing was chosen, if any. */
  fallback?: (items: Item[]) => Item | undefined
}

/** A paged list of which one record is open. It stays open while a search or a filter hides it, and the one that
 * was open last in a place opens again, wherever in the list it stands. */
export function createChosenList<Item extends ListRecord>(
  options: PagedListOptions<Item> & ChoiceOptions<Item>,
) {
  const [activeId, setId] = createSignal('')
  const { recall = activeId, remember = () => {}, forget = () => {} } = options
  const { fetchOne, fallback = () => undefined } = options
  const [known, setKnown] = createSignal<Item>()
  const active: Accessor<Item | undefined> = createMemo(() =>
    known()?.id === activeId() ? known() : undefined,
  )
  /** Whether the remembered record is still to be looked for. */
  let restoring = true

  function open(id: string, record = list.find(id)): void {
    batch(() => {
      if (record) setKnown(() => record)
      setId(id)
    })
  }
  function openFallback(keep = true): void {
    const next = fallback(list.items())
    open(next?.id ?? '', next)
    if (next && keep) remember(next.id)
  }

  function settle(): void {
    const wanted = activeId() || recall()
    if (list.find(wanted)) open(wanted)
    else if (!active() && !(restoring && recall())) openFallback()
  }

  async function restore(isNewest: () => boolean): Promise<void> {
    const id = recall()
    const stillCounts = () => restoring && isNewest()
    if (restoring && id && !list.find(id)) {
      try {
        const record = await fetchOne(id)
        if (!stillCounts()) return
        batch(() => {
          list.put(record)
          open(id, record)
        })
      } catch (error) {
        if (!stillCounts()) return
        const isGone = error instanceof ApiRequestError && (error.status === 403 || error.status === 404)
        if (isGone) forget(id)
        // After another failure the record stays remembered, and a later load looks for it again.
        if (isGone || active()?.id !== id) openFallback(isGone)
      }
    }
    restoring = false
  }

  const list = createPagedList<Item>({
    ...options,
    onReset() {
      restoring = true
      open('')
    },
    onPage: settle,
    afterFirstPage: restore,
  })

  return {
    ...list,
    activeId,
    /** The open record as it was last known. */
    active,
    /** The user's choice; an empty id closes what is open. */
    setActiveId(id: string): void {
      restoring = false
      open(id)
      if (id) remember(id)
    },
    /** Opens a record that the user has just saved. */
    openSaved(record: Item): void {
      restoring = false
      open(record.id, record)
      remember(record.id)
    },
    refresh(): Promise<void> {
      restoring = true
      return list.refresh()
    },
    /** As the list's own; the open record follows, and closes when it leaves the list. */
    put(record: Item, isNew = false): void {
      batch(() => {
        const hasLeft = list.put(record, isNew)
        if (record.id !== activeId()) return
        if (hasLeft) openFallback()
        else setKnown(() => list.find(record.id) ?? record)
      })
    },
    drop(id: string): void {
      batch(() => {
        list.drop(id)
        if (id === activeId()) openFallback()
      })
    },
  }
}
