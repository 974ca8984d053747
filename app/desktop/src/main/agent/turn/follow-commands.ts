import { setTimeout as pause } from 'node:timers/promises'
import type { LiveProcess } from '../../workspace/process.ts'

const firstPauseMs = 50

/** Returns a function that records the process IDs of an agent's shell commands. If the agent crashes, its commands can
 * then still be found and ended. Call the function whenever the agent reports that a command begins or ends. It looks
 * for new processes several times, because a command may start much later than reported, for example after a hook or on
 * a busy machine. */
export function followCommands(
  { recordCommands }: LiveProcess,
  areRunning: () => boolean,
): () => Promise<void> {
  let newest = 0
  return async () => {
    const own = ++newest
    for (
      let pauseMs = firstPauseMs;
      (await recordCommands()) && own === newest && areRunning();
      pauseMs *= 1.25
    )
      await pause(pauseMs, undefined, { ref: false })
  }
}
