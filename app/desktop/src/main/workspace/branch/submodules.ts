import { gitChangeAt } from '../git/locks.ts'
import { gitQueryAll } from '../git/query.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { parseStatus } from '../git/status.ts'
import { failureText, pushStep, stoppable } from '../git/steps.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { isAbortError } from '../process.ts'

/** Lists the submodules that differ from the commit recorded in the worktree, including those that the user's settings
 * hide. */
export const submoduleArgs = [
  'status',
  '--porcelain=v2',
  '-z',
  '--untracked-files=no',
  '--ignore-submodules=none',
]

/** Differences between submodules and their recorded commits, by path: another commit ("C"), changed files ("M"), new
 * files ("U"). */
export type ChangedSubmodules = ReadonlyMap<string, string>

export const changedSubmodules = (output = ''): ChangedSubmodules =>
  new Map(
    parseStatus(output).entries.flatMap(({ path, submodule }) => (submodule ? [[path, submodule]] : [])),
  )

/** Updates submodules to the commits that the branch records now. Otherwise they would count as changes of the user,
 * and the next commit would undo somebody else's update. Submodules that are not checked out here are left alone, as
 * are those that were at a commit of their own before. */
export async function updateSubmodules(worktree: LocatedPath, before: ChangedSubmodules): Promise<void> {
  try {
    const now = changedSubmodules((await gitQuery(worktree, submoduleArgs)).stdout)
    const behind = [...now.keys()].filter(
      (name) => now.get(name)!.includes('C') && !before.get(name)?.includes('C'),
    )
    // A changed file may in fact be a nested submodule with a commit of its own, so do not update recursively.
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

/** Checks out the submodules of a checkout in a new worktree. Uses the objects of the checkout, because agents have no
 * login for private submodules. Must not run in a worktree that was already used: it would take submodules off the
 * commits made in them. */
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
    // Copy the objects. Otherwise a clean-up in the checkout would break the worktree's submodule.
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

/** Lists the submodules that are checked out, including nested ones: the path, the part of it inside the parent
 * repository, and the Git directory. */
const populatedArgs = [
  ...['submodule', '--quiet', 'foreach', '--recursive'],
  'echo "$displaypath\t$sm_path\t$(git rev-parse --absolute-git-dir)"',
]
