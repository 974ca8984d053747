import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { throwIfAborted } from '../process.ts'

/** Git holds the locks of its settings and refs for milliseconds. */
const NOBODYS_AFTER_MS = 3000

/** Where names differ in case only, some file systems make a ref look overtaken for ever. */
const MAX_OVERTAKEN = 3

/** A Git that was killed leaves its lock files behind, and every later one fails on them. Does work again while such a
 * lock is held, and removes one that nobody gives back. Also does it again when another fetch of the same checkout
 * was quicker. */
export async function pastStaleLocks<T>(
  location: WorkspaceLocation,
  signal: AbortSignal | undefined,
  work: () => Promise<T>,
): Promise<T> {
  const firstSeen = new Map<string, number>()
  let overtaken = 0
  for (;;) {
    try {
      return await work()
    } catch (error) {
      if (isOvertaken(error) && overtaken++ < MAX_OVERTAKEN) continue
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

const isOvertaken = (error: unknown) =>
  error instanceof Error &&
  /cannot lock ref '.+': (is at \S+ but expected|reference already exists)/.test(error.message)

/** Not the index's: adding and committing may hold it for long. */
function lockInTheWay(error: unknown): string | undefined {
  const message = error instanceof Error ? error.message : ''
  const settings = /could not lock config file (.+): File exists/.exec(message)?.[1]
  if (settings) return `${settings}.lock`
  const lock = /Unable to create '(.+\.lock)': File exists/.exec(message)?.[1]
  return lock && !lock.endsWith('index.lock') ? lock : undefined
}
