import { createEffect, onCleanup } from 'solid-js'

interface EscapeEntry {
  onClose: () => void
}

/** Open parts of the page that close on Escape, the newest last. */
const open: EscapeEntry[] = []

/** Closes only the newest entry. No other listener on the page gets the event. */
function handleEscape(event: KeyboardEvent): void {
  // During a composition, Escape belongs to the input method: it discards a syllable.
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing) return
  const newest = open.at(-1)
  if (!newest) return
  event.preventDefault()
  event.stopImmediatePropagation()
  newest.onClose()
}

function registerEscapeClose(entry: EscapeEntry): () => void {
  if (open.push(entry) === 1) document.addEventListener('keydown', handleEscape, true)
  return () => {
    const at = open.lastIndexOf(entry)
    if (at < 0) return
    open.splice(at, 1)
    if (!open.length) document.removeEventListener('keydown', handleEscape, true)
  }
}

/** Closes this part of the page on Escape while it is the newest one open. */
export function useEscapeClose(enabled: () => boolean, onClose: () => void): void {
  const entry = { onClose }
  createEffect(() => {
    if (enabled()) onCleanup(registerEscapeClose(entry))
  })
}
