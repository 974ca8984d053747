import { createEffect, createSignal, onCleanup } from 'solid-js'

const NOTICED_MS = 300

/** Returns a signal that becomes true once `condition` has been true for a noticeable time. Used for progress
 * messages, which would only flicker during short waits. */
export function createDelayedFlag(condition: () => boolean): () => boolean {
  const [isNoticed, setNoticed] = createSignal(false)
  createEffect(() => {
    setNoticed(false)
    if (!condition()) return
    const timer = setTimeout(() => setNoticed(true), NOTICED_MS)
    onCleanup(() => clearTimeout(timer))
  })
  return isNoticed
}
