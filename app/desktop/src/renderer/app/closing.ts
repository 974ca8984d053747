import { onCleanup } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { runningTurns } from '../turns/turn-works.ts'

/** Asks before the window closes while agents work in tasks or chats: they end with it, and it may have been a slip. */
export function askBeforeClosing(): void {
  // There the application goes on without its window, and the question would hold up the end of the system.
  if (getBridge()?.platform === 'darwin') return
  const ask = (event: BeforeUnloadEvent) => {
    if (runningTurns().length) event.preventDefault()
  }
  window.addEventListener('beforeunload', ask)
  onCleanup(() => window.removeEventListener('beforeunload', ask))
}
