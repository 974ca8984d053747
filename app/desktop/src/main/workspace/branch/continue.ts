import { gitOperationLabel } from '@quillmere/domain/git-operation'
import type { GitOperationState, SetupStep } from '@quillmere/domain/workspace-records'
import { readGitOperationState, readWorktree } from '../git/look.ts'
import { gitAt, moveAt } from '../git/run.ts'
import { conflictedPaths, isInsideSubmodule } from '../git/status.ts'
import { pushStep } from '../git/steps.ts'
import { keepHead } from './backup.ts'
import type { TaskPlace } from './task-worktree.ts'

/** Lets a paused operation take what is staged into its commit, under that commit's own message, and go on. */
export async function continueOperation(
  place: TaskPlace,
  taskId: string | undefined,
  operation: GitOperationState,
  isStaged: boolean,
  message: string,
  steps: SetupStep[],
): Promise<void> {
  const { location, path } = place
  const { kind, command = kind, originalHead } = operation
  // When a rebase ends, the branch leaves the commits that it had.
  if (kind === 'rebase' && originalHead) await keepHead(place, taskId, steps, originalHead)
  pushStep(steps, 'info', `Continuing ${gitOperationLabel(kind).toLowerCase()}...`, 'creating-worktree')
  const go = (how: '--continue' | '--skip') => moveAt(location, path, [command, how])
  const commit = (text: string) => gitAt(location, path, ['commit', '-m', text])

  if (!isStaged) return void (await go(leavesOutNothing(operation) ? '--continue' : '--skip'))
  if (operation.message) {
    // Git itself would take every line for a comment that begins with "#", as "#42 Mend the login" does.
    await commit(withoutConflictList(operation.message))
    if (await readGitOperationState(location, path)) await go('--continue')
    return
  }
  try {
    await go('--continue')
  } catch (error) {
    // Between two commits of a rebase Git takes no changes by itself.
    const { status } = await readWorktree(location, path)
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
