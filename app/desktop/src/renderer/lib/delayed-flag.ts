import { createEffect, createSignal, onCleanup } from 'solid-js'

const NOTICED_MS = 300

/** Whether something has gone on for so long that it should be told. */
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
