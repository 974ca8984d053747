import { createEffect, createSignal, onCleanup } from 'solid-js'

const NOTICED_MS = 300

/** True once `goesOn` has been true for long enough to tell the user about it. */
export function createDelayedFlag(goesOn: () => boolean): () => boolean {
  const [isNoticed, setNoticed] = createSignal(false)
  createEffect(() => {
    setNoticed(false)
    if (!goesOn()) return
    const timer = setTimeout(() => setNoticed(true), NOTICED_MS)
    onCleanup(() => clearTimeout(timer))
  })
  return isNoticed
}
