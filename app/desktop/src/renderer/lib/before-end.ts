import { onCleanup } from 'solid-js'

// Before a reload only the first event can still reach the main process, before a closing window only the second.
const lastEvents = ['beforeunload', 'pagehide'] as const

/** For what must not be lost with the page. */
export function beforeEnd(save: () => void): void {
  for (const event of lastEvents) globalThis.window?.addEventListener(event, save)
  onCleanup(() => {
    for (const event of lastEvents) globalThis.window?.removeEventListener(event, save)
    save()
  })
}
