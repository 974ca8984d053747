import { batch, createEffect, createMemo, createSignal } from 'solid-js'
import { ApiRequestError } from './client.ts'
import type { ListRecord } from './list-records.ts'
import { createPagedList, type PagedListOptions } from './paged-list.ts'

interface ChoiceOptions<Item> {
  /** The id of the record that was open here last, or an empty text. */
  recall?: () => string
  remember?: (id: string) => void
  forget?: (id: string) => void
  /** Reads one record that the list does not show. */
  fetchOne: (id: string) => Promise<Item>
  /** The record to open where nothing was chosen, if any. */
  fallback?: (items: Item[]) => Item | undefined
}

interface Open<Item> {
  /** Empty for none. */
  id: string
  record?: Item
}

/** A paged list of which one record is open: the one that was chosen here, else the one that was open here last, else
 * the first. It stays open while a search or a filter hides it. */
export function createChosenList<Item extends ListRecord>(
  options: Omit<PagedListOptions<Item>, 'complete'> & ChoiceOptions<Item>,
) {
  const { recall = () => '', remember = () => {}, forget = () => {} } = options
  const { fetchOne, fallback = () => undefined } = options
  const list = createPagedList<Item>({ ...options, complete: lookForWanted })
  /** With the record as it was last known. */
  const [choice, setChoice] = createSignal<Open<Item> & { source: unknown }>()
  const choose = (id: string, record?: Item) => void setChoice({ source: list.source(), id, record })

  const open = createMemo<Open<Item>>(
    () => {
      const chosen = list.here(choice())
      const id = chosen?.id ?? recall()
      const record = list.find(id) ?? chosen?.record
      if (record || chosen?.id) return { id, record }
      // What was open last may still be found.
      const first = id && list.loading() ? undefined : fallback(list.items())
      return { id: first?.id ?? '', record: first }
    },
    { id: '' },
    { equals: (left, right) => left.id === right.id && left.record === right.record },
  )
  const activeId = createMemo(() => open().id)

  // Whatever was opened is the choice from then on: no other page or search changes it.
  createEffect(() => {
    const { id, record } = open()
    if (!record) return
    choose(id, record)
    if (!recall()) remember(id)
  })

  /** Reads the record that should be open where the first page lacks it. */
  async function lookForWanted(page: readonly Item[], stillCounts: () => boolean): Promise<void> {
    const { id, record } = list.here(choice()) ?? { id: recall() }
    // A search hides what is open.
    if (!id || page.some((item) => item.id === id) || (record && list.query().trim())) return
    try {
      const found = await fetchOne(id)
      if (!stillCounts()) return
      batch(() => {
        list.put(found)
        if (!activeId() || activeId() === id) choose(id, found)
      })
    } catch (error) {
      // After another failure it stays remembered, and the next visit looks for it again.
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
    /** The open record as it was last known. */
    active: createMemo(() => open().record),
    /** The user's choice; an empty id closes what is open. */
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
      // Another one may be open since the user's own could not be read.
      if (!activeId() || (recall() && recall() !== activeId())) setChoice(undefined)
      return list.refresh()
    },
    /** As the list's own; the open record follows, and closes when it leaves the list. */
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
