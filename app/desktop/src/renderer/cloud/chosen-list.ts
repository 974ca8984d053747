import { batch, createEffect, createMemo, createSignal } from 'solid-js'
import { ApiRequestError } from './client.ts'
import type { ListRecord } from './list-records.ts'
import { createPagedList, type PagedListOptions } from './paged-list.ts'

interface ChoiceOptions<Item> {
  /** Returns the id of the record that was last open in this list, or an empty string. */
  recall?: () => string
  remember?: (id: string) => void
  forget?: (id: string) => void
  /** Loads a record that the list does not show. */
  fetchOne: (id: string) => Promise<Item>
  /** Returns the record to open if none was chosen. */
  fallback?: (items: Item[]) => Item | undefined
}

interface Open<Item> {
  /** Empty if no record is open. */
  id: string
  record?: Item
}

/** A paged list with one open record: the one that the user chose, else the one that was last open in this list, else
 * the one that `fallback` returns. The record stays open while a search or a filter hides it. */
export function createChosenList<Item extends ListRecord>(
  options: Omit<PagedListOptions<Item>, 'complete'> & ChoiceOptions<Item>,
) {
  const { recall = () => '', remember = () => {}, forget = () => {} } = options
  const { fetchOne, fallback = () => undefined } = options
  const list = createPagedList<Item>({ ...options, complete: lookForWanted })
  /** The chosen record's id, and the record as last loaded. */
  const [choice, setChoice] = createSignal<Open<Item> & { source: unknown }>()
  const choose = (id: string, record?: Item) => void setChoice({ source: list.source(), id, record })

  const open = createMemo<Open<Item>>(
    () => {
      const chosen = list.here(choice())
      const id = chosen?.id ?? recall()
      const record = list.find(id) ?? chosen?.record
      if (record || chosen?.id) return { id, record }
      // While the list is loading, the last open record may still be found.
      const first = id && list.loading() ? undefined : fallback(list.items())
      return { id: first?.id ?? '', record: first }
    },
    { id: '' },
    { equals: (left, right) => left.id === right.id && left.record === right.record },
  )
  const activeId = createMemo(() => open().id)

  // Make the opened record the choice, so that no further page or search changes it.
  createEffect(() => {
    const { id, record } = open()
    if (!record) return
    choose(id, record)
    if (!recall()) remember(id)
  })

  /** Loads the record that should be open if the first page does not contain it. */
  async function lookForWanted(page: readonly Item[], stillCounts: () => boolean): Promise<void> {
    const { id, record } = list.here(choice()) ?? { id: recall() }
    // A known record that is only hidden by the search need not be loaded.
    if (!id || page.some((item) => item.id === id) || (record && list.query().trim())) return
    try {
      const found = await fetchOne(id)
      if (!stillCounts()) return
      batch(() => {
        list.put(found)
        if (!activeId() || activeId() === id) choose(id, found)
      })
    } catch (error) {
      // After any other error the record stays remembered, and the next visit loads it again.
      if (stillCounts() && error instanceof ApiRequestError && [403, 404].includes(error.status)) drop(id)
    }
  }

  function drop(id: string): void {
    batch(() => {
      if (id === activeId()) choose('')
      forget(id)
      list.drop(id)
    })
  }

  return {
    ...list,
    activeId,
    /** The open record as last loaded. */
    active: createMemo(() => open().record),
    /** Opens the record that the user chose. An empty id closes the open record. */
    setActiveId(id: string): void {
      choose(id)
      if (id) remember(id)
    },
    /** Opens a record that the user has just saved. */
    openSaved(record: Item): void {
      choose(record.id, record)
      remember(record.id)
    },
    refresh(): Promise<void> {
      // If the remembered record could not be loaded, another one is open instead. Drop that choice, so that the
      // remembered record is tried again.
      if (!activeId() || (recall() && recall() !== activeId())) setChoice(undefined)
      return list.refresh()
    },
    /** Same as the list's `put`. Also updates the open record, and closes it if it leaves the list. */
    put(record: Item, isNew = false): void {
      batch(() => {
        const isOpen = record.id === activeId()
        if (list.put(record, isNew)) {
          if (isOpen) choose('')
        } else if (isOpen) choose(record.id, list.find(record.id) ?? record)
      })
    },
    drop,
  }
}
