import { createEffect, createMemo, on } from 'solid-js'

/** Calls `then` each time `goesOn` changes from true to false. The signals behind `goesOn` may change many times a
 * second, such as for the turns of other tasks. */
export function onEnd(goesOn: () => boolean | undefined, then: () => void): void {
  const isGoingOn = createMemo(() => Boolean(goesOn()))
  createEffect(on(isGoingOn, (isSo) => isSo || then(), { defer: true }))
}
