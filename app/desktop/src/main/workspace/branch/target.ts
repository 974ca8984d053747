import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { fetchOriginBranch, fetchOriginRefs } from '../git/fetch.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { failureText, progressSteps, pushStep } from '../git/steps.ts'
import { isUnreachable } from '../ssh.ts'

/** Fetches origin and answers the head of one of its branches; nothing when it has none. */
export async function fetchTarget(
  location: WorkspaceLocation,
  path: string,
  branch: string,
  steps: SetupStep[],
): Promise<string | undefined> {
  const { hasFetched } = await fetchOriginRefs(location, path, {
    onProgress: progressSteps(steps, 'fetching'),
  })
  try {
    // A single-branch checkout keeps every other branch as it was when somebody asked for it.
    if (!hasFetched(branch)) await fetchOriginBranch(location, path, branch)
    const ref = `refs/remotes/origin/${branch}`
    return (await gitQuery(location, path, ['rev-parse', '--verify', '--quiet', ref])).stdout.trim()
  } catch (error) {
    if (isUnreachable(error)) throw error
    return undefined
  }
}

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
