import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { throwIfAborted } from '../process.ts'

/** Git holds the locks of its settings and refs for milliseconds. */
const NOBODYS_AFTER_MS = 3000

/** A Git that was killed leaves its lock files behind, and every later one fails on them. Does work again while such a
 * lock is held, and removes one that nobody gives back. */
export async function pastStaleLocks<T>(
  location: WorkspaceLocation,
  signal: AbortSignal | undefined,
  work: () => Promise<T>,
): Promise<T> {
  const firstSeen = new Map<string, number>()
  for (;;) {
    try {
      return await work()
    } catch (error) {
      const lock = lockInTheWay(error)
      if (!lock) throw error
      const since = firstSeen.get(lock) ?? Date.now()
      firstSeen.set(lock, since)
      if (Date.now() - since > NOBODYS_AFTER_MS) await createWorkspaceExecutor(location).remove(lock)
      else await pause(200)
      throwIfAborted(signal)
    }
  }
}

/** Not the index's: adding and committing may hold it for long. */
function lockInTheWay(error: unknown): string | undefined {
  const message = error instanceof Error ? error.message : ''
  const settings = /could not lock config file (.+): File exists/.exec(message)?.[1]
  if (settings) return `${settings}.lock`
  const lock = /Unable to create '(.+\.lock)': File exists/.exec(message)?.[1]
  return lock && !lock.endsWith('index.lock') ? lock : undefined
}
