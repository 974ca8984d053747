import { createTickets } from '@quillmere/domain/order'
import { createEffect, createMemo, createSignal, on } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'

/** The pixels of an image that the main process keeps, as a data URL; empty while there are none. A URL that is
 * already at hand saves the reading. */
export function createStoredImage(localPath: () => string, held = () => undefined as string | undefined) {
  const [source, setSource] = createSignal('')
  const reads = createTickets()
  // A newer copy of the same attachment is no reason to read it again.
  const path = createMemo(localPath)
  const url = createMemo(held)
  createEffect(
    on([path, url], async ([path, url]) => {
      const isNewest = reads.take()
      setSource(url ?? '')
      if (url || !path) return
      const read = await getBridge()?.attachments?.readImageDataUrl(path)
      if (isNewest()) setSource(read ?? '')
    }),
  )
  return source
}

/** The system's own menu for an image, in place of the page's. */
export function showImageMenu(event: MouseEvent, localPath: string): void {
  event.preventDefault()
  if (localPath) void getBridge()?.attachments?.showImageMenu(localPath)
}
