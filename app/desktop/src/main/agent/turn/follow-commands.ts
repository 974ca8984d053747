import { setTimeout as pause } from 'node:timers/promises'
import type { LiveProcess } from '../../workspace/process.ts'

const firstPauseMs = 50

/** Returns a function that records the processes of an agent's commands, in case the agent dies. Call the function
 * whenever the agent reports that a command begins or ends. It checks repeatedly, because behind a hook or on a busy
 * machine the command's process starts much later. */
export function followCommands({ note }: LiveProcess, areRunning: () => boolean): () => Promise<void> {
  let newest = 0
  return async () => {
    const own = ++newest
    for (let pauseMs = firstPauseMs; (await note()) && own === newest && areRunning(); pauseMs *= 1.25)
      await pause(pauseMs, undefined, { ref: false })
  }
}
