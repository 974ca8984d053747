import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { pastStaleLocks } from '../git/locks.ts'
import { originHasBranch, outputLines } from '../git/refs.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { failureText, progressSteps, pushStep } from '../git/steps.ts'

/** Fetches origin and answers whether it has the branch, whose remote-tracking ref is up to date then. */
export async function fetchTarget(
  location: WorkspaceLocation,
  path: string,
  branch: string,
  steps: SetupStep[],
): Promise<boolean> {
  const onProgress = progressSteps(steps, 'fetching')
  await pastStaleLocks(location, undefined, () =>
    gitAt(location, path, ['fetch', '--progress', '--prune', 'origin'], { onProgress }),
  )
  if (!(await originHasBranch(location, path, branch))) return false
  const specs = await gitQuery(location, path, ['config', '--get-all', 'remote.origin.fetch'])
  if (outputLines(specs.stdout).some((spec) => fetches(spec, `refs/heads/${branch}`))) return true
  // A single-branch checkout keeps every other branch as it was when somebody asked for it.
  return refreshTarget(location, path, branch).then(
    () => true,
    () => false,
  )
}

export const refreshTarget = (location: WorkspaceLocation, path: string, branch: string) =>
  pastStaleLocks(location, undefined, () =>
    gitAt(location, path, ['fetch', 'origin', `+refs/heads/${branch}:refs/remotes/origin/${branch}`]),
  )

/** Brings the submodules that are checked out to the commits that the branch names now. Left behind, they count as
 * changes of the user, and the next commit would take back what somebody else has updated. */
export async function updateSubmodules(
  location: WorkspaceLocation,
  path: string,
  steps: SetupStep[],
): Promise<void> {
  await gitAt(location, path, ['submodule', 'update', '--recursive']).catch((error) => {
    const reason = failureText(error, 'Unable to update submodules.')
    pushStep(steps, 'info', `The submodules could not be updated: ${reason}`, 'ready')
  })
}

function fetches(spec: string, ref: string): boolean {
  const [source = ''] = spec.replace(/^\+/, '').split(':')
  const [start = '', end] = source.split('*')
  return end === undefined ? source === ref : ref.startsWith(start) && ref.endsWith(end)
}
