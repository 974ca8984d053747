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
}

/** A value that the page keeps in one of its local files. It belongs to its key for good: another user needs
 * another document. */
export function openDocument<T>({ key, parse, empty, quietMs = 0 }: Options<T>): LocalDocument<T> {
  const [value, setValue] = createSignal<T>(empty)
  /** Changes made before the file was read; nothing once it has been. */
  let early: Change<T>[] | undefined = []
  let reading: Promise<void> | undefined
  let unsaved = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const load = () => {
    reading ??= readLocalJson(key, parse, empty).then(
      (stored) => {
        const changes = early ?? []
        early = undefined
        setValue(() => changes.reduce((current, change) => change(current), stored))
      },
      (error) => {
        reading = undefined
        throw error
      },
    )
    return reading
  }

  const write = createLatest(async (next: T) => {
    if (!unsaved) return
    const stored = await writeLocalJson(key, next).catch(() => false)
    if (stored && next === value()) unsaved = false
  })

  /** A refused write stays unsaved, and so does everything while the file cannot be read: writing then would
   * replace what nobody has seen. */
  const save = async () => {
    clearTimeout(timer)
    if (!unsaved) return true
    try {
      await load()
    } catch {
      return false
    }
    await write(value())
    return !unsaved
  }

  const change = (change: Change<T>) => {
    early?.push(change)
    unsaved ||= early !== undefined
    setValue((current) => {
      const next = change(current)
      unsaved ||= next !== current
      return next
    })
    if (!unsaved) return
    clearTimeout(timer)
    if (quietMs) timer = setTimeout(save, quietMs)
    else void save()
  }

  return { value, load, change, save }
}
