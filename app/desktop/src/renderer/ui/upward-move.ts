import { onCleanup } from 'solid-js'

/** Time without input after which a move has ended. A wheel or a key scrolls a view over many frames. */
const IDLE_MS = 150

/** Tracks whether the user is scrolling up in a view that grows. Scrolling to the new end meanwhile would bring the
 * user back before they have left it. */
export function createUpwardMove(onIdle: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  function end(): void {
    clearTimeout(timer)
    timer = undefined
  }
  onCleanup(end)
  return {
    isGoingOn: () => timer !== undefined,
    goOn(): void {
      clearTimeout(timer)
      timer = setTimeout(() => {
        timer = undefined
        onIdle()
      }, IDLE_MS)
    },
    end,
  }
}
