import { fetchOriginBranch, fetchOriginRefs } from '../git/fetch.ts'
import { progressSteps } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import type { CleanWorktree } from './guard.ts'

/** Fetches origin. Returns false if origin certainly lacks the branch. Otherwise `targetHeadArgs` shows whether it
 * exists. */
export async function fetchTarget(
  worktree: LocatedPath,
  branch: string,
  { remotes }: CleanWorktree,
): Promise<boolean> {
  const onProgress = progressSteps('fetching')
  const { hasFetched } = await fetchOriginRefs(worktree, { onProgress }, remotes)
  // A single-branch checkout updates another branch only if that is fetched explicitly.
  return hasFetched(branch) || fetchOriginBranch(worktree, branch)
}

/** Git arguments that print the head of a branch of origin, as last fetched. */
export const targetHeadArgs = (branch: string) => [
  'rev-parse',
  '--verify',
  '--quiet',
  `refs/remotes/origin/${branch}`,
]
