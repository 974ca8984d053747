import { fetchOriginBranch, fetchOriginRefs } from '../git/fetch.ts'
import { progressSteps } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import type { CleanWorktree } from './guard.ts'

/** Fetches origin. False when it is known then that it lacks the branch; otherwise `targetHeadArgs` tell. */
export async function fetchTarget(
  worktree: LocatedPath,
  branch: string,
  { remotes }: CleanWorktree,
): Promise<boolean> {
  const onProgress = progressSteps('fetching')
  const { hasFetched } = await fetchOriginRefs(worktree, { onProgress }, remotes)
  // A single-branch checkout keeps every other branch as it was when somebody asked for it.
  return hasFetched(branch) || fetchOriginBranch(worktree, branch)
}

/** Asks for the head of a branch of origin as it was last fetched. */
export const targetHeadArgs = (branch: string) => [
  'rev-parse',
  '--verify',
  '--quiet',
  `refs/remotes/origin/${branch}`,
]
