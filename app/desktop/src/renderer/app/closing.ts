import { onCleanup } from 'solid-js'
import { runningTurns } from '../turns/turn-jobs.ts'
import type { AppStore } from './app-store.ts'

/** Makes the browser ask for confirmation before the window closes while agents are running or prompts are queued.
 * Closing the window stops the agents. */
export function askBeforeClosing({ requestQueue }: Pick<AppStore, 'requestQueue'>): void {
  const ask = (event: BeforeUnloadEvent) => {
    const isWaiting = requestQueue.all().some(({ state }) => state !== 'held')
    if (isWaiting || runningTurns().length > 0) event.preventDefault()
  }
  window.addEventListener('beforeunload', ask)
  onCleanup(() => window.removeEventListener('beforeunload', ask))
}
