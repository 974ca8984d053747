import { stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { type LocatedPath, normalizeResolvedWorkspacePath } from '../location.ts'
import { isGitRunning } from '../orphaned-git.ts'
import { runSshScript } from '../ssh.ts'
import { type GitOptions, gitAt, gitQuery, movingOptions } from './run.ts'
import { failureOf, throwIfStopped } from './steps.ts'

/** Git holds the locks of its settings and refs for milliseconds. */
const TRIES_WHILE_HELD = 5
const STALE_AFTER_SECONDS = 3
const INDEX_HELD_MS = 1000

/** Where names differ in case only, some file systems make a ref look overtaken for ever. */
const MAX_CONCURRENT_UPDATES = 3

/** A Git that was killed leaves its lock files behind, and every later one fails on them. Does work again while such a
 * lock is held, and removes one that nobody gives back. Also does it again when another fetch of the same checkout
 * was quicker. Git may name a lock as seen from the folder that it works in. */
export async function retryOnStaleLock<T>(checkout: LocatedPath, work: () => Promise<T>): Promise<T> {
  const { location, path: folder } = checkout
  const held = new Map<string, number>()
  let concurrentUpdates = 0
  for (;;) {
    try {
      return await work()
    } catch (error) {
      if (failureOf(error).kind === 'overtaken' && concurrentUpdates++ < MAX_CONCURRENT_UPDATES) continue
      const name = blockingLock(error, false)
      if (!name) throw error
      const lock = normalizeResolvedWorkspacePath(location, folder, name)
      const tries = (held.get(lock) ?? 0) + 1
      held.set(lock, tries)
      if (tries < TRIES_WHILE_HELD) await pause(200)
      // One that cannot be removed, or comes back each time, is for the user to see.
      else if (tries > 2 * TRIES_WHILE_HELD) throw error
      else await removeStaleLock(location, lock, await allWorktrees(checkout))
      throwIfStopped()
    }
  }
}

/** They share their refs and settings. */
const allWorktrees = async (checkout: LocatedPath): Promise<string[]> =>
  Array.from(
    (await gitQuery(checkout, ['worktree', 'list', '--porcelain'])).stdout.matchAll(/^worktree (.+)$/gm),
    ([, path]) => path!,
  )

/** Removes a lock unless a Git works in one of the worktrees that it holds for. It has to stay the same file for a while:
 * another program may have taken it anew. */
async function removeStaleLock(
  location: WorkspaceLocation,
  lock: string,
  worktrees: string[],
): Promise<void> {
  if (await isGitRunning(location, worktrees)) return pause(STALE_AFTER_SECONDS * 1000)
  if (location.kind === 'ssh') {
    await runSshScript(location.target, removeStaleLockScript, [lock, `${STALE_AFTER_SECONDS}`])
    return
  }
  const look = async () => {
    const found = await stat(lock, { bigint: true }).catch(() => undefined)
    return found && `${found.ino} ${found.ctimeNs}`
  }
  const before = await look()
  await pause(STALE_AFTER_SECONDS * 1000)
  if (before && before === (await look())) await createWorkspaceExecutor(location).remove(lock)
}

const removeStaleLockScript = `mark=$(mktemp)
sleep "$2"
if [ "$1" -ot "$mark" ]; then rm -f -- "$1"; fi
rm -f -- "$mark"`

/** The lock on which Git has failed: that of the index, which adding and committing may hold for long, or another one. */
function blockingLock(error: unknown, isIndex: boolean): string | undefined {
  const { kind, files } = failureOf(error)
  return kind === 'locked' ? files.find((name) => name.endsWith('index.lock') === isIndex) : undefined
}

/** For work on the index. Somebody else, as an editor that looks at the changes, may hold it for a moment, and a Git that
 * was ended by force for ever. */
export async function retryOnHeldIndex<T>(checkout: LocatedPath, work: () => Promise<T>): Promise<T> {
  const { location, path } = checkout
  for (let tries = 1; ; tries++)
    try {
      return await work()
    } catch (error) {
      const lock = blockingLock(error, true)
      if (!lock || tries > 2) throw error
      if (tries === 1) await pause(INDEX_HELD_MS)
      else await removeStaleLock(location, normalizeResolvedWorkspacePath(location, path, lock), [path])
    }
}

/** Runs a command that moves a branch or its files. Let it be quiet where it can: when the application dies, Git ends
 * half-way over the next line that nobody reads. */
export const gitChangeAt = (checkout: LocatedPath, args: string[], options?: GitOptions) =>
  retryOnHeldIndex(checkout, () => gitAt(checkout, [...movingOptions, ...args], options))
