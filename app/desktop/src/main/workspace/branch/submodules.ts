import { gitAt, gitQuery } from '../git/run.ts'
import { parseStatus } from '../git/status.ts'
import { failureText, pushStep } from '../git/steps.ts'
import type { Place } from '../location.ts'

/** Lists the submodules that differ from what their worktree records, also those that the user's settings hide. */
export const submoduleArgs = [
  'status',
  '--porcelain=v2',
  '-z',
  '--untracked-files=no',
  '--ignore-submodules=none',
]

/** By path what a submodule holds beside what is recorded: another commit ("C"), changed files ("M"), new ones ("U"). */
export type ChangedSubmodules = ReadonlyMap<string, string>

export const changedSubmodules = (output = ''): ChangedSubmodules =>
  new Map(
    parseStatus(output).entries.flatMap(({ path, submodule }) => (submodule ? [[path, submodule]] : [])),
  )

/** Brings submodules to the commits that the branch names now. Left behind, they count as changes of the user, and the
 * next commit would take back what somebody else has updated. Those are left alone that are not checked out here, and
 * those that stood at a commit of their own before. */
export async function updateSubmodules(place: Place, before: ChangedSubmodules): Promise<void> {
  try {
    const now = changedSubmodules((await gitQuery(place, submoduleArgs)).stdout)
    const behind = [...now.keys()].filter(
      (name) => now.get(name)!.includes('C') && !before.get(name)?.includes('C'),
    )
    // What counts as a changed file may be a submodule further inside, with a commit of its own.
    const isChanged = (name: string) => before.get(name)?.includes('M') ?? false
    const update = async (names: string[], ...options: string[]) =>
      names.length > 0 && gitAt(place, ['submodule', 'update', ...options, '--', ...names])
    await update(behind.filter(isChanged))
    await update(
      behind.filter((name) => !isChanged(name)),
      '--recursive',
    )
  } catch (error) {
    const reason = failureText(error, 'Unable to update submodules.')
    pushStep('info', `The submodules could not be updated: ${reason}`, 'ready')
  }
}
