import { gitOperationLabel } from '@quillmere/domain/paused-operation'
import type { GitOperationState } from '@quillmere/domain/workspace-records'
import { readGitOperationState, readWorktree } from '../git/inspect.ts'
import { gitChangeAt } from '../git/locks.ts'
import { conflictedPaths, isInsideSubmodule } from '../git/status.ts'
import { pushStep } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { backUpHead } from './backup.ts'
import { commitStaged } from './commit-staged.ts'

/** Continues a paused operation. What is staged becomes part of the commit at which the operation stopped, with that
 * commit's own message. */
export async function continueOperation(
  worktree: LocatedPath,
  taskId: string | undefined,
  paused: GitOperationState,
  isStaged: boolean,
  message: string,
): Promise<void> {
  const { kind, command = kind, originalHead } = paused
  // When a rebase ends, its branch no longer contains the old commits.
  if (kind === 'rebase' && originalHead) await backUpHead(worktree, taskId, originalHead)
  pushStep('info', `Continuing ${gitOperationLabel(kind).toLowerCase()}...`, 'creating-worktree')
  const go = (how: '--continue' | '--skip') => gitChangeAt(worktree, [command, how])
  const commit = (text: string) => commitStaged(worktree, text)

  if (!isStaged) return void (await go(leavesOutNothing(paused) ? '--continue' : '--skip'))
  if (paused.message) {
    // Git itself would remove every line that begins with "#" as a comment, such as "#42 Mend the login".
    await commit(withoutConflictList(paused.message))
    if (await readGitOperationState(worktree)) await go('--continue')
    return
  }
  try {
    await go('--continue')
  } catch (error) {
    // Between two commits of a rebase, Git does not commit staged changes by itself.
    const { status } = await readWorktree(worktree)
    const isStuck = kind === 'rebase' && conflictedPaths(status).length === 0
    if (!isStuck || status.entries.every(isInsideSubmodule)) throw error
    await commit(message)
    await go('--skip')
  }
}

/** True if an operation can continue although nothing has changed. Otherwise Git has to be told to skip the commit at
 * which it stopped, since that has become empty. A patch that did not apply is never skipped here: that is up to the
 * user. */
const leavesOutNothing = ({ kind, command, target, message }: GitOperationState) =>
  command === 'am' || (kind === 'rebase' ? message !== undefined : target === undefined)

const withoutConflictList = (message: string) => message.replace(/\n+\S Conflicts:(\n\S\t.*)*$/, '')
