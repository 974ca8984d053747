import { createEffect, createMemo, on } from 'solid-js'

/** Calls `then` each time `goesOn` changes from true to false. Other changes of the signals that `goesOn` reads have
 * no effect, although there may be many a second, for example while agents work on other tasks. */
export function onEnd(goesOn: () => boolean | undefined, then: () => void): void {
  const isGoingOn = createMemo(() => Boolean(goesOn()))
  createEffect(on(isGoingOn, (isSo) => isSo || then(), { defer: true }))
}
