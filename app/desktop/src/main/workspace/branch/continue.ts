import { gitOperationLabel } from '@quillmere/domain/paused-operation'
import type { GitOperationState } from '@quillmere/domain/workspace-records'
import { readGitOperationState, readWorktree } from '../git/inspect.ts'
import { gitChangeAt } from '../git/locks.ts'
import { conflictedPaths, isInsideSubmodule } from '../git/status.ts'
import { pushStep } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { backUpHead } from './backup.ts'
import { commitStaged } from './commit-staged.ts'

/** Lets a paused operation take what is staged into its commit, under that commit's own message, and go on. */
export async function continueOperation(
  worktree: LocatedPath,
  taskId: string | undefined,
  paused: GitOperationState,
  isStaged: boolean,
  message: string,
): Promise<void> {
  const { kind, command = kind, originalHead } = paused
  // When a rebase ends, the branch leaves the commits that it had.
  if (kind === 'rebase' && originalHead) await backUpHead(worktree, taskId, originalHead)
  pushStep('info', `Continuing ${gitOperationLabel(kind).toLowerCase()}...`, 'creating-worktree')
  const go = (how: '--continue' | '--skip') => gitChangeAt(worktree, [command, how])
  const commit = (text: string) => commitStaged(worktree, text)

  if (!isStaged) return void (await go(leavesOutNothing(paused) ? '--continue' : '--skip'))
  if (paused.message) {
    // Git itself would take every line for a comment that begins with "#", as "#42 Mend the login" does.
    await commit(withoutConflictList(paused.message))
    if (await readGitOperationState(worktree)) await go('--continue')
    return
  }
  try {
    await go('--continue')
  } catch (error) {
    // Between two commits of a rebase Git takes no changes by itself.
    const { status } = await readWorktree(worktree)
    const isStuck = kind === 'rebase' && conflictedPaths(status).length === 0
    if (!isStuck || status.entries.every(isInsideSubmodule)) throw error
    await commit(message)
    await go('--skip')
  }
}

/** Whether an operation goes on by itself when nothing has changed. Elsewhere Git wants to hear that the commit at which
 * it stopped is left out, since it came to nothing. A patch that did not apply is for the user to leave out. */
const leavesOutNothing = ({ kind, command, target, message }: GitOperationState) =>
  command === 'am' || (kind === 'rebase' ? message !== undefined : target === undefined)

const withoutConflictList = (message: string) => message.replace(/\n+\S Conflicts:(\n\S\t.*)*$/, '')
