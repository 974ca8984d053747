import { onCleanup } from 'solid-js'
import { runningTurns } from '../turns/turn-jobs.ts'
import type { AppStore } from './app-store.ts'

/** Asks for confirmation before the window closes while agents are running or prompts are queued, because closing ends
 * them. */
export function askBeforeClosing({ requestQueue }: Pick<AppStore, 'requestQueue'>): void {
  const ask = (event: BeforeUnloadEvent) => {
    const isWaiting = requestQueue.all().some(({ state }) => state !== 'held')
    if (isWaiting || runningTurns().length > 0) event.preventDefault()
  }
  window.addEventListener('beforeunload', ask)
  onCleanup(() => window.removeEventListener('beforeunload', ask))
}
