import { createLatest } from '@quillmere/domain/order'
import { type Accessor, createSignal } from 'solid-js'
import { readLocalJson, writeLocalJson } from './json-cache.ts'

type Change<T> = (current: T) => T

export interface LocalDocument<T> {
  /** What the file held, with every change since; changes over the empty value until the file has been read. */
  value: Accessor<T>
  /** Reads the file once, and again only after a failure. */
  load(): Promise<void>
  /** A change made before the file has been read waits for that and is applied to what it held. */
  change(change: Change<T>): void
  /** Writes now what waits to be written, and answers whether everything is on disk. */
  save(): Promise<boolean>
}

interface Options<T> {
  key: string
  /** Makes the value of whatever the file holds; null for a missing file gives the empty value. */
  parse: (stored: unknown) => T | null | undefined
  empty: T
  /** How long no change may come before the value is written. */
  quietMs?: number
  /** Only where other windows of the application change the file as well: answers what one of them has stored, with
   * the objects of the current value where nothing has changed. */
  takeOver?: (stored: T, current: T) => T
}

/** A value that the page keeps in one of its local files. It belongs to its key for good: another user needs
 * another document. */
export function openDocument<T>({ key, parse, empty, quietMs = 0, takeOver }: Options<T>): LocalDocument<T> {
  const [value, setValue] = createSignal<T>(empty)
  /** Changes that are not on disk. They are laid over whatever the file turns out to hold. */
  const unsaved: Change<T>[] = []
  let isRead = false
  let reading: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  const show = (stored: T) => {
    setValue(() => unsaved.reduce<T>((current, change) => change(current), stored))
  }

  const load = () => {
    reading ??= readLocalJson(key, parse, empty).then(
      (stored) => {
        isRead = true
        show(stored)
      },
      (error) => {
        reading = undefined
        throw error
      },
    )
    return reading
  }

  const otherWindows = takeOver && new BroadcastChannel(`written: ${key}`)
  otherWindows?.addEventListener('message', async () => {
    if (!isRead) return
    const stored = await readLocalJson(key, parse, empty).catch(() => undefined)
    if (stored !== undefined) show(takeOver!(stored, value()))
  })

  const write = createLatest<void>(async () => {
    const count = unsaved.length
    if (!count) return
    const stored = await writeLocalJson(key, value()).catch(() => false)
    if (!stored) return
    unsaved.splice(0, count)
    otherWindows?.postMessage(null)
  })

  /** A refused write stays unsaved, and so does everything while the file cannot be read: writing then would
   * replace what nobody has seen. */
  const save = async () => {
    clearTimeout(timer)
    if (!unsaved.length) return true
    try {
      await load()
    } catch {
      return false
    }
    await write()
    return !unsaved.length
  }

  const change = (change: Change<T>) => {
    setValue((current) => {
      const next = change(current)
      // What changes nothing yet may change what the file holds.
      if (!isRead || next !== current) unsaved.push(change)
      return next
    })
    if (!unsaved.length) return
    clearTimeout(timer)
    if (quietMs) timer = setTimeout(save, quietMs)
    else void save()
  }

  return { value, load, change, save }
}
