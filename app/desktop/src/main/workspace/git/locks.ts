import { stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { type LocatedPath, normalizeResolvedWorkspacePath } from '../location.ts'
import { isGitRunning } from '../orphaned-git.ts'
import { runSshScript } from '../ssh.ts'
import { type GitOptions, gitAt, gitQuery, movingOptions } from './run.ts'
import { failureOf, throwIfStopped } from './steps.ts'

/** Maximum tries before a held lock is checked for being stale. Git holds the locks of settings and refs for
 * milliseconds only. */
const TRIES_WHILE_HELD = 5
const STALE_AFTER_SECONDS = 3
const INDEX_HELD_MS = 1000

/** Maximum retries after a concurrent ref update. On a case-insensitive file system, two refs that differ only in case
 * fail this way every time. */
const MAX_CONCURRENT_UPDATES = 3

/** Runs a job again while it fails on a held lock, and removes the lock if it is stale. A Git process that was killed
 * leaves its lock files behind, and every later command fails on them. Also retries if another fetch of the same
 * checkout has updated a ref first. Git may print the path of a lock relative to its working directory. */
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
      // Give up if the lock cannot be removed or keeps coming back. The user has to see that.
      else if (tries > 2 * TRIES_WHILE_HELD) throw error
      else await removeStaleLock(location, lock, await allWorktrees(checkout))
      throwIfStopped()
    }
  }
}

/** Lists all worktrees of a repository. They share its refs and settings. */
const allWorktrees = async (checkout: LocatedPath): Promise<string[]> =>
  Array.from(
    (await gitQuery(checkout, ['worktree', 'list', '--porcelain'])).stdout.matchAll(/^worktree (.+)$/gm),
    ([, path]) => path!,
  )

/** Removes a lock unless Git is running in one of the worktrees that share it. The lock file must stay unchanged for a
 * few seconds: another process may have taken the lock again. */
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

/** Returns the lock file on which Git has failed: that of the index if `isIndex`, otherwise any other. Adding and
 * committing may hold the index lock for long. */
function blockingLock(error: unknown, isIndex: boolean): string | undefined {
  const { kind, files } = failureOf(error)
  return kind === 'locked' ? files.find((name) => name.endsWith('index.lock') === isIndex) : undefined
}

/** Retries a job that fails on the index lock. Another program, such as an editor that shows the changes, may hold the
 * lock for a moment. If Git was killed, its lock stays for ever and is removed here. */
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

/** Runs a command that moves a branch or changes its files. Pass quiet options where possible: if the application dies,
 * Git stops half-way at the next line that it cannot print. */
export const gitChangeAt = (checkout: LocatedPath, args: string[], options?: GitOptions) =>
  retryOnHeldIndex(checkout, () => gitAt(checkout, [...movingOptions, ...args], options))
