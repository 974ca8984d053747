import { stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { isGitRunning } from '../earlier-git.ts'
import { createWorkspaceExecutor } from '../executor.ts'
import { normalizeResolvedWorkspacePath, type Place } from '../location.ts'
import { runSshScript } from '../ssh.ts'
import { type GitOptions, gitAt, gitQuery, movingOptions } from './run.ts'
import { failureOf, throwIfStopped } from './steps.ts'

/** Git holds the locks of its settings and refs for milliseconds. */
const TRIES_WHILE_HELD = 5
const NOBODYS_AFTER_SECONDS = 3
const INDEX_HELD_MS = 1000

/** Where names differ in case only, some file systems make a ref look overtaken for ever. */
const MAX_OVERTAKEN = 3

/** A Git that was killed leaves its lock files behind, and every later one fails on them. Does work again while such a
 * lock is held, and removes one that nobody gives back. Also does it again when another fetch of the same checkout
 * was quicker. Git may name a lock as seen from the folder that it works in. */
export async function pastStaleLocks<T>(place: Place, work: () => Promise<T>): Promise<T> {
  const { location, path: folder } = place
  const held = new Map<string, number>()
  let overtaken = 0
  for (;;) {
    try {
      return await work()
    } catch (error) {
      if (failureOf(error).kind === 'overtaken' && overtaken++ < MAX_OVERTAKEN) continue
      const name = lockInTheWay(error, false)
      if (!name) throw error
      const lock = normalizeResolvedWorkspacePath(location, folder, name)
      const tries = (held.get(lock) ?? 0) + 1
      held.set(lock, tries)
      if (tries < TRIES_WHILE_HELD) await pause(200)
      // One that cannot be removed, or comes back each time, is for the user to see.
      else if (tries > 2 * TRIES_WHILE_HELD) throw error
      else await removeIfNobodys(location, lock, await allWorktrees(place))
      throwIfStopped()
    }
  }
}

/** They share their refs and settings. */
const allWorktrees = async (place: Place): Promise<string[]> =>
  Array.from(
    (await gitQuery(place, ['worktree', 'list', '--porcelain'])).stdout.matchAll(/^worktree (.+)$/gm),
    ([, path]) => path!,
  )

/** Removes a lock unless a Git works in one of the worktrees that it holds for. It has to stay the same file for a while:
 * another program may have taken it anew. */
async function removeIfNobodys(
  location: WorkspaceLocation,
  lock: string,
  worktrees: string[],
): Promise<void> {
  if (await isGitRunning(location, worktrees)) return pause(NOBODYS_AFTER_SECONDS * 1000)
  if (location.kind === 'ssh') {
    await runSshScript(location.target, removeIfNobodysScript, [lock, `${NOBODYS_AFTER_SECONDS}`])
    return
  }
  const look = async () => {
    const found = await stat(lock, { bigint: true }).catch(() => undefined)
    return found && `${found.ino} ${found.ctimeNs}`
  }
  const before = await look()
  await pause(NOBODYS_AFTER_SECONDS * 1000)
  if (before && before === (await look())) await createWorkspaceExecutor(location).remove(lock)
}

const removeIfNobodysScript = `mark=$(mktemp)
sleep "$2"
if [ "$1" -ot "$mark" ]; then rm -f -- "$1"; fi
rm -f -- "$mark"`

/** The lock on which Git has failed: that of the index, which adding and committing may hold for long, or another one. */
function lockInTheWay(error: unknown, isIndex: boolean): string | undefined {
  const { kind, files } = failureOf(error)
  return kind === 'locked' ? files.find((name) => name.endsWith('index.lock') === isIndex) : undefined
}

/** For work on the index. Somebody else, as an editor that looks at the changes, may hold it for a moment, and a Git that
 * was ended by force for ever. */
export async function pastHeldIndex<T>(place: Place, work: () => Promise<T>): Promise<T> {
  const { location, path } = place
  for (let tries = 1; ; tries++)
    try {
      return await work()
    } catch (error) {
      const lock = lockInTheWay(error, true)
      if (!lock || tries > 2) throw error
      if (tries === 1) await pause(INDEX_HELD_MS)
      else await removeIfNobodys(location, normalizeResolvedWorkspacePath(location, path, lock), [path])
    }
}

/** Runs a command that moves a branch or its files. Let it be quiet where it can: when the application dies, Git ends
 * half-way over the next line that nobody reads. */
export const moveAt = (place: Place, args: string[], options?: GitOptions) =>
  pastHeldIndex(place, () => gitAt(place, [...movingOptions, ...args], options))
