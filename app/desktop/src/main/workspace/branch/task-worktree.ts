import { formatGitOperationConflictMessage } from '@quillmere/domain/paused-operation'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { missingWorktree, readGitOperationState, worktreeExists } from '../git/inspect.ts'
import { logSteps } from '../git/steps.ts'
import { type LocatedPath, worktreeOf } from '../location.ts'
import { isUnreachable } from '../ssh.ts'

/** Returns the worktree for a branch operation. Fails if it is missing. On an SSH host, the operation's first command
 * finds that out instead. If `operation` is set, each further step is logged with these details. */
export async function requireTaskWorktreePath(
  binding: TaskWorkspaceBinding | undefined,
  operation?: string,
  details: object = {},
): Promise<LocatedPath> {
  const worktree = worktreeOf(binding)
  if (!worktree.path) throw new Error('Task worktree is not set up.')
  if (worktree.location.kind === 'local' && !(await worktreeExists(worktree)))
    throw new Error(missingWorktree)
  const { taskId, projectId } = binding ?? {}
  if (operation) logSteps({ operation, taskId, projectId, worktreePath: worktree.path, ...details })
  return worktree
}

/** Describes an error for the result of an operation. If there are conflicts, includes the paused operation, since the
 * conflicts have to be resolved. Does not contact a host that no longer responds. */
export async function describeConflicts(
  error: unknown,
  text: string,
  begunAt: LocatedPath | undefined,
  binding: TaskWorkspaceBinding | undefined,
) {
  const state =
    begunAt && !isUnreachable(error)
      ? await readGitOperationState(begunAt, binding?.workingBranch)
      : undefined
  if (!state?.conflictedFiles.length) return { message: text }
  return {
    message: formatGitOperationConflictMessage(state, text),
    status: 'conflict' as const,
    answer: { operationState: state },
  }
}
