import { createStaleGuard } from '@quillmere/domain/concurrency'
import { type Accessor, createEffect, createMemo, createSignal, on, useContext } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { NearView } from './near-view.ts'

/**
 * Loads an image from this machine's disk. Returns its data URL, `undefined` until the file has been read, or an empty
 * string if the file is not on this machine.
 */
export function createStoredImage(localPath: () => string): Accessor<string | undefined> {
  const [source, setSource] = createSignal<string>()
  const isNear = useContext(NearView)
  const reads = createStaleGuard()
  // Memoized, so that the image is not read again when another copy of the same attachment arrives.
  const path = createMemo(() => (isNear() ? localPath() : undefined))
  createEffect(
    on(path, async (path) => {
      const isNewest = reads.begin()
      setSource(undefined)
      if (path === undefined) return
      const read = path && (await getBridge()?.attachments?.readImageDataUrl(path))
      if (isNewest()) setSource(read || '')
    }),
  )
  return source
}

/** Shows a menu with which the user can copy or save an image. It replaces the browser's own context menu. */
export function showImageMenu(event: MouseEvent, localPath: string): void {
  event.preventDefault()
  if (localPath) void getBridge()?.attachments?.showImageMenu(localPath)
}
