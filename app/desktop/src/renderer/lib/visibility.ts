import { createSignal, onCleanup } from 'solid-js'

const REFRESH_INTERVAL_MS = 60_000
/** Minimum time in milliseconds between two refreshes. When the user returns to the window, several events report
 * that at once, and one refresh is enough. */
const MIN_INTERVAL_MS = 2000

/** Calls `read` to load what other people and machines may have changed: whenever the user returns to the window, and
 * once a minute while the window is visible. */
export function refreshWhileVisible(read: () => void): void {
  let readAt = 0
  function readIfVisible(): void {
    if (document.visibilityState !== 'visible' || Date.now() - readAt < MIN_INTERVAL_MS) return
    readAt = Date.now()
    read()
  }
  const timer = setInterval(readIfVisible, REFRESH_INTERVAL_MS)
  window.addEventListener('focus', readIfVisible)
  document.addEventListener('visibilitychange', readIfVisible)
  onCleanup(() => {
    clearInterval(timer)
    window.removeEventListener('focus', readIfVisible)
    document.removeEventListener('visibilitychange', readIfVisible)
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
