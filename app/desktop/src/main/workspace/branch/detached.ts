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

/** How a worktree that stands on no branch stands to one. */
interface Detached {
  /** All that it has beside the branch was committed here, on top of it. Who looks at a tag or a colleague's commit has not
   * made them here, what another ref holds would go with the task to wherever that is pushed, and what the branch once had
   * was taken off it. */
  isOnTop: boolean
  /** A branch, a remote one or a tag holds the commit, so that nothing is lost when the worktree leaves it. */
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
    // Without the branch there is nothing to go back to.
    isHeld: onlyHere === '' && missing !== undefined,
  }
}

/** Lists the commits of HEAD that a branch has never had, also not below one of its former heads. */
const neverHeldScript = `{ echo "^$1"; git log -g --format=^%H "$1" --; } |
  git rev-list --ignore-missing --stdin HEAD`

/** Brings a worktree that stands on no branch to one, with all that is in it: what is committed, moves or is pushed beside
 * it would not be the branch. Answers where the commits are kept that the branch cannot take. */
export async function returnToBranch(
  worktree: LocatedPath,
  taskId: string | undefined,
  branch: string,
  /** For one that is made now: what it begins with, and how it is checked out. */
  start = `refs/heads/${branch}`,
  checkout = [branch],
): Promise<string | undefined> {
  const { isOnTop, isHeld } = await inspectDetachedHead(worktree, taskId, branch, start)
  const isThere = async () => (await readCurrentBranch(worktree, '')) === branch
  const go = (...args: string[]) =>
    checkOut('creating-worktree', () => gitChangeAt(worktree, ['checkout', ...args]), isThere)
  if (isOnTop) {
    // Refuses where the user has the branch checked out elsewhere: `checkout -B` would move it away under those files.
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
    // There is no branch here on which the changes could be committed first.
    if (failureOf(error).kind !== 'in-the-way') throw error
    await backUpWorktree(worktree, taskId, start)
    // Git merges nothing that is staged.
    await gitChangeAt(worktree, ['reset', '--quiet'])
    await go('--merge', '--no-overwrite-ignore', ...checkout)
  }
  await updateSubmodules(worktree, submodules)
  return backupRef
}
