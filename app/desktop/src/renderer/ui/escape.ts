import { createEffect, onCleanup } from 'solid-js'

interface EscapeEntry {
  onClose: () => void
}

/** Dialogs, menus and other open parts of the page that close on Escape, the newest last. */
const open: EscapeEntry[] = []

/** Closes the dialog, menu or other part that was opened last, and stops the event, so that the same key
 * press does not close another one. */
function handleEscape(event: KeyboardEvent): void {
  // While an input method composes a character, Escape discards that character and closes nothing.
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

/** Closes a part of the page on Escape while `enabled` returns true. If several parts are open, only the newest one
 * closes. */
export function useEscapeClose(enabled: () => boolean, onClose: () => void): void {
  const entry = { onClose }
  createEffect(() => {
    if (enabled()) onCleanup(registerEscapeClose(entry))
  })
}
