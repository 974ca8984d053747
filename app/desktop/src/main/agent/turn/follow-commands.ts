import { setTimeout as pause } from 'node:timers/promises'
import type { LiveProcess } from '../../workspace/process.ts'

const firstPauseMs = 50

/** Keeps noted what commands an agent runs, since it may die. To be called whenever it tells that one begins or ends:
 * behind a hook, or on a busy machine, one begins long after. */
export function followCommands({ note }: LiveProcess, areRunning: () => boolean): () => Promise<void> {
  let newest = 0
  return async () => {
    const own = ++newest
    for (let pauseMs = firstPauseMs; (await note()) && own === newest && areRunning(); pauseMs *= 1.25)
      await pause(pauseMs, undefined, { ref: false })
  }
}
