import { createStaleGuard } from '@quillmere/domain/concurrency'
import { type Accessor, createEffect, createMemo, createSignal, on, useContext } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { NearView } from './near-view.ts'

/** The pixels of an image that the main process keeps, as a data URL. Nothing until it has been read; empty when it is
 * not on this machine. */
export function createStoredImage(localPath: () => string): Accessor<string | undefined> {
  const [source, setSource] = createSignal<string>()
  const isNear = useContext(NearView)
  const reads = createStaleGuard()
  // A newer copy of the same attachment is no reason to read it again.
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

/** The system's own menu for an image, in place of the page's. */
export function showImageMenu(event: MouseEvent, localPath: string): void {
  event.preventDefault()
  if (localPath) void getBridge()?.attachments?.showImageMenu(localPath)
}
