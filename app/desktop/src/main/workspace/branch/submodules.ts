import type { SetupStep } from '@quillmere/domain/workspace-records'
import { gitAt, gitQuery } from '../git/run.ts'
import { parseStatus } from '../git/status.ts'
import { failureText, pushStep } from '../git/steps.ts'
import type { TaskPlace } from './task-worktree.ts'

/** Lists the submodules that differ from what their worktree records, also those that the user's settings hide. */
export const submoduleArgs = [
  'status',
  '--porcelain=v2',
  '-z',
  '--untracked-files=no',
  '--ignore-submodules=none',
]

export const changedSubmodules = (output = ''): ReadonlySet<string> =>
  new Set(
    parseStatus(output)
      .entries.filter(({ submodule }) => submodule)
      .map(({ path }) => path),
  )

/** Brings submodules to the commits that the branch names now. Left behind, they count as changes of the user, and the
 * next commit would take back what somebody else has updated. Only those are updated that are checked out here and
 * held nothing of their own before. */
export async function updateSubmodules(
  { location, path }: TaskPlace,
  ownSubmodules: ReadonlySet<string>,
  steps: SetupStep[],
): Promise<void> {
  try {
    const changed = changedSubmodules((await gitQuery(location, path, submoduleArgs)).stdout)
    const behind = [...changed].filter((submodule) => !ownSubmodules.has(submodule))
    if (behind.length > 0)
      await gitAt(location, path, ['submodule', 'update', '--recursive', '--', ...behind])
  } catch (error) {
    const reason = failureText(error, 'Unable to update submodules.')
    pushStep(steps, 'info', `The submodules could not be updated: ${reason}`, 'ready')
  }
}
