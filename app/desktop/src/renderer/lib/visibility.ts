import { createSignal, onCleanup } from 'solid-js'

const EVERY_MS = 60_000
/** Minimum time in milliseconds between two refreshes. When the user returns to the window, several events report
 * that at once, and one refresh is enough. */
const AT_ONCE_MS = 2000

/** Calls `read` to load what other people and machines may have changed: whenever the user returns to the window, and
 * once a minute while the window is visible. */
export function refreshWhileVisible(read: () => void): void {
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

const [isWindowFocused, setWindowFocused] = createSignal(true)

/** True if the window is visible and has the focus. If not, the user may not be looking at it. */
export { isWindowFocused }

/** Keeps `isWindowFocused` up to date until the calling component is disposed. */
export function followWindowFocus(): void {
  const update = () => setWindowFocused(document.visibilityState === 'visible' && document.hasFocus())
  update()
  window.addEventListener('focus', update)
  window.addEventListener('blur', update)
  document.addEventListener('visibilitychange', update)
  onCleanup(() => {
    window.removeEventListener('focus', update)
    window.removeEventListener('blur', update)
    document.removeEventListener('visibilitychange', update)
  })
}
