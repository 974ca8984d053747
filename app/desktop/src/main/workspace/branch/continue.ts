import { gitOperationLabel } from '@quillmere/domain/git-operation'
import type { GitOperationState, SetupStep } from '@quillmere/domain/workspace-records'
import { readWorktree } from '../git/look.ts'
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
  // A patch that did not apply at all leaves nothing to commit; only the user can leave it out.
  const next = isStaged || command === 'am' ? '--continue' : '--skip'
  try {
    await moveAt(location, path, [command, next])
  } catch (error) {
    // Between two commits of a rebase Git takes no changes by itself.
    const { status } = await readWorktree(location, path)
    const isStuck = kind === 'rebase' && isStaged && conflictedPaths(status).length === 0
    if (!isStuck || status.entries.every(isInsideSubmodule)) throw error
    await gitAt(location, path, ['commit', '-m', message])
    await moveAt(location, path, [command, '--skip'])
  }
}
