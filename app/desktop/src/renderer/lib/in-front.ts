import { onCleanup } from 'solid-js'

const EVERY_MS = 60_000
/** Coming back to the window is told by several events. */
const AT_ONCE_MS = 2000

/** Reads what other people and machines may have changed: whenever the user comes back to the window, and every minute
 * while it can be seen. */
export function whileInFront(read: () => void): void {
  let readAt = 0
  function look(): void {
    if (document.visibilityState !== 'visible' || Date.now() - readAt < AT_ONCE_MS) return
    readAt = Date.now()
    read()
  }
  const timer = setInterval(look, EVERY_MS)
  window.addEventListener('focus', look)
  document.addEventListener('visibilitychange', look)
  onCleanup(() => {
    clearInterval(timer)
    window.removeEventListener('focus', look)
    document.removeEventListener('visibilitychange', look)
  })
}
