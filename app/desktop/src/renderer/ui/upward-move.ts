import { onCleanup } from 'solid-js'

/** A wheel or a key moves a view over many frames. Without a new one for so long it has come to rest. */
const IDLE_MS = 150

/** The reader of a growing view moves it up. To follow its end then would bring them back before they have left it. */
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
