import { createEffect, createMemo, on } from 'solid-js'

/** Calls `then` each time `condition` changes from true to false. Other changes of the signals that `condition` reads
 * have no effect, although there may be many a second, for example while agents work on other tasks. */
export function onEnd(condition: () => boolean | undefined, then: () => void): void {
  const isTrue = createMemo(() => Boolean(condition()))
  createEffect(on(isTrue, (value) => value || then(), { defer: true }))
}
