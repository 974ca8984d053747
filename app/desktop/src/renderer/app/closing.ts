import { onCleanup } from 'solid-js'
import { turnWorks } from '../turns/turn-works.ts'
import type { Page } from './page.ts'

/** Asks before the window closes while agents work or prompts wait to be sent: they end with it, and it may have been a
 * slip. */
export function askBeforeClosing({ requestQueue }: Pick<Page, 'requestQueue'>): void {
  const ask = (event: BeforeUnloadEvent) => {
    const isWorking = turnWorks().some(({ result }) => !result)
    if (isWorking || requestQueue.all().some(({ state }) => state !== 'held')) event.preventDefault()
  }
  window.addEventListener('beforeunload', ask)
  onCleanup(() => window.removeEventListener('beforeunload', ask))
}
