import { gitChangeAt } from '../git/locks.ts'
import { gitQueryAll } from '../git/query.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { parseStatus } from '../git/status.ts'
import { failureText, pushStep, stoppable } from '../git/steps.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { isAbortError } from '../process.ts'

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
export async function updateSubmodules(worktree: LocatedPath, before: ChangedSubmodules): Promise<void> {
  try {
    const now = changedSubmodules((await gitQuery(worktree, submoduleArgs)).stdout)
    const behind = [...now.keys()].filter(
      (name) => now.get(name)!.includes('C') && !before.get(name)?.includes('C'),
    )
    // What counts as a changed file may be a submodule further inside, with a commit of its own.
    const isChanged = (name: string) => before.get(name)?.includes('M') ?? false
    const update = async (names: string[], ...options: string[]) =>
      names.length > 0 && gitAt(worktree, ['submodule', 'update', ...options, '--', ...names])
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

/** Checks out the submodules of a checkout in a new worktree, with the objects that are there already: agents have no login
 * for private ones. In a worktree that has been worked in, this would take a submodule off the commits made in it. */
export async function checkOutSubmodules(checkout: LocatedPath, worktree: LocatedPath): Promise<void> {
  const [found = ''] = await gitQueryAll(checkout, [populatedArgs])
  for (const line of found.split('\n').filter(Boolean)) {
    const [whole = '', name = '', gitDir = ''] = line.split('\t')
    const path = workspacePathJoin(worktree.location, worktree.path, whole.slice(0, -name.length))
    const parent = { ...worktree, path }
    const [recorded] = await gitQueryAll(parent, [['ls-files', '--stage', '--', `:(literal)${name}`]])
    // The worktree is on another branch, which may lack this submodule.
    if (!recorded?.startsWith('160000 ')) continue
    pushStep('info', `Checking out submodule ${whole}...`, 'creating-worktree')
    // Without a copy of the objects, a clean-up in the checkout would break the worktree's submodule.
    const from = ['--reference', gitDir, '--dissociate']
    await gitChangeAt(parent, ['submodule', 'update', '--init', ...from, '--', name], stoppable()).catch(
      (error) => {
        if (isAbortError(error)) throw error
        const reason = failureText(error, 'Git failed.')
        pushStep('info', `Submodule ${whole} could not be checked out: ${reason}`, 'creating-worktree')
      },
    )
  }
}

/** Lists the submodules that are checked out, also those inside others: the path, its part inside the repository around
 * it, and the Git directory. */
const populatedArgs = [
  ...['submodule', '--quiet', 'foreach', '--recursive'],
  'echo "$displaypath\t$sm_path\t$(git rev-parse --absolute-git-dir)"',
]
