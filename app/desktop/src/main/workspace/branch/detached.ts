import { gitChangeAt } from '../git/locks.ts'
import { gitQueryAll } from '../git/query.ts'
import { outputLines, readCurrentBranch } from '../git/refs.ts'
import { gitAt, gitQuery, shellScriptArgs } from '../git/run.ts'
import { failureOf, pushStep } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { checkOut } from '../setup/hooks.ts'
import { backUpWorktree } from './backup.ts'
import { knownCommits } from './known-commits.ts'
import { assertNoOpenFilesFrom } from './open-files.ts'
import { taskBranchBackupRef } from './plans.ts'
import { changedSubmodules, submoduleArgs, updateSubmodules } from './submodules.ts'

/** How a detached HEAD relates to a branch. */
interface Detached {
  /** True if the branch can be moved to HEAD: all commits that it lacks were made here, on top of the branch. This
   * excludes a checked-out tag or a colleague's commit. It also excludes commits that another ref contains, since they
   * would be pushed with the task, and commits that the branch once had, since they were removed from it. */
  isOnTop: boolean
  /** True if a branch, remote branch or tag contains the commit, so nothing is lost when the worktree leaves it. */
  isHeld: boolean
}

export async function inspectDetachedHead(
  worktree: LocatedPath,
  taskId: string | undefined,
  branch: string,
  start = `refs/heads/${branch}`,
): Promise<Detached> {
  const [[beside, onlyHere, missing, neverHeld], { made }] = await Promise.all([
    gitQueryAll(worktree, [
      ['rev-list', `${start}..HEAD`, '--'],
      ['rev-list', 'HEAD', '--not', '--branches', '--remotes', '--tags', '--'],
      ['rev-list', '--max-count=1', `HEAD..${start}`, '--'],
      [...shellScriptArgs('never-held', neverHeldScript), start],
    ]),
    knownCommits(worktree, taskId, branch),
  ])
  return {
    isOnTop:
      missing === '' &&
      beside !== undefined &&
      beside.length === onlyHere?.length &&
      beside.length === neverHeld?.length &&
      outputLines(beside).every((id) => made.has(id)),
    // Without the branch, there is nothing to return to.
    isHeld: onlyHere === '' && missing !== undefined,
  }
}

/** Lists the commits of HEAD that neither a branch nor any of its former heads contains. */
const neverHeldScript = `{ echo "^$1"; git log -g --format=^%H "$1" --; } |
  git rev-list --ignore-missing --stdin HEAD`

/** Returns a worktree from a detached HEAD to a branch, with everything that is in it. On a detached HEAD, commits,
 * rebases and pushes would not affect the branch. Commits that cannot be moved to the branch are saved. Returns their
 * backup ref. */
export async function returnToBranch(
  worktree: LocatedPath,
  taskId: string | undefined,
  branch: string,
  /** For a branch that is created now: its start, and the arguments that check it out. */
  start = `refs/heads/${branch}`,
  checkout = [branch],
): Promise<string | undefined> {
  const { isOnTop, isHeld } = await inspectDetachedHead(worktree, taskId, branch, start)
  const isThere = async () => (await readCurrentBranch(worktree, '')) === branch
  const go = (...args: string[]) =>
    checkOut('creating-worktree', () => gitChangeAt(worktree, ['checkout', ...args]), isThere)
  if (isOnTop) {
    // Fails if the user has the branch checked out elsewhere. `checkout -B` would move the branch without updating the
    // files there.
    await gitChangeAt(worktree, ['branch', '--force', '--no-track', branch, 'HEAD'])
    await go('--quiet', branch)
    return undefined
  }
  await assertNoOpenFilesFrom(worktree, start)
  const backupRef = isHeld ? undefined : taskBranchBackupRef(taskId)
  if (backupRef) {
    await gitAt(worktree, ['update-ref', backupRef, 'HEAD'])
    pushStep('success', `Kept the commits of the detached HEAD at ${backupRef}.`, 'creating-worktree')
  }
  const submodules = changedSubmodules((await gitQuery(worktree, submoduleArgs)).stdout)
  try {
    await go('--no-overwrite-ignore', ...checkout)
  } catch (error) {
    // The changes cannot be committed first, because no branch is checked out.
    if (failureOf(error).kind !== 'in-the-way') throw error
    await backUpWorktree(worktree, taskId, start)
    // `git checkout --merge` does not carry staged changes over.
    await gitChangeAt(worktree, ['reset', '--quiet'])
    await go('--merge', '--no-overwrite-ignore', ...checkout)
  }
  await updateSubmodules(worktree, submodules)
  return backupRef
}
