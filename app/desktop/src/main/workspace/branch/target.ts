import type { SetupStep } from '@quillmere/domain/workspace-records'
import { fetchOriginBranch, fetchOriginRefs } from '../git/fetch.ts'
import { gitQuery } from '../git/run.ts'
import { progressSteps } from '../git/steps.ts'
import { isUnreachable } from '../ssh.ts'
import type { TaskPlace } from './task-worktree.ts'

/** Fetches origin and answers the head of one of its branches; nothing when it has none. */
export async function fetchTarget(
  { location, path }: TaskPlace,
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
