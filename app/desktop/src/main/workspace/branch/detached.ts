import { askGit } from '../git/ask.ts'
import { moveAt } from '../git/locks.ts'
import { outputLines } from '../git/refs.ts'
import { gitAt } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import type { Place } from '../location.ts'
import { knownCommits } from './known-commits.ts'
import { taskBranchBackupRef } from './plans.ts'

/** What a detached HEAD has beside a branch. */
interface Detached {
  /** Whether that branch can take all of it along. Who looks at a tag or a colleague's commit has not made them here, and
   * what another ref holds would go with the task to wherever that is pushed. */
  isOwn: boolean
  /** Holds the commits that would be lost otherwise. */
  backupRef?: string
}

export async function lookAtDetached(
  place: Place,
  taskId: string | undefined,
  branch: string,
  start = `refs/heads/${branch}`,
): Promise<Detached> {
  const ref = taskBranchBackupRef(taskId)
  const backups = ref.slice(0, ref.lastIndexOf('/'))
  const [[beside, onlyHere, missing, kept = ''], { made }] = await Promise.all([
    askGit(place, [
      ['rev-list', `${start}..HEAD`, '--'],
      ['rev-list', 'HEAD', '--not', '--branches', '--remotes', '--tags', '--'],
      ['rev-list', '--max-count=1', `HEAD..${start}`, '--'],
      ['for-each-ref', '--points-at=HEAD', '--format=%(refname)', backups],
    ]),
    knownCommits(place, taskId, branch),
  ])
  const isOwn =
    missing === '' &&
    beside !== undefined &&
    beside.length === onlyHere?.length &&
    outputLines(beside).every((id) => made.has(id))
  if (isOwn || onlyHere === '') return { isOwn }
  const [backupRef = ref] = outputLines(kept)
  if (backupRef === ref) await gitAt(place, ['update-ref', ref, 'HEAD'])
  pushStep('success', `Kept the commits of the detached HEAD at ${backupRef}.`, 'creating-worktree')
  return { isOwn, backupRef }
}

/** Takes the commits of a detached HEAD to the task's branch: what is committed, moves or is pushed beside it would not
 * be the branch. */
export async function returnToBranch(place: Place, branch: string): Promise<void> {
  // Refuses where the user has the branch checked out elsewhere: `checkout -B` would move it away under those files.
  await moveAt(place, ['branch', '--force', '--no-track', branch, 'HEAD'])
  await moveAt(place, ['checkout', '--quiet', branch])
}
