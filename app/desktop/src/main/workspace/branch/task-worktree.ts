import { formatGitOperationConflictMessage } from '@quillmere/domain/paused-operation'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { missingWorktree, readGitOperationState, worktreeExists } from '../git/inspect.ts'
import { logSteps } from '../git/steps.ts'
import { type LocatedPath, worktreeOf } from '../location.ts'
import { isUnreachable } from '../ssh.ts'

/** The worktree that a branch operation works in. On an SSH host nothing is asked yet: there the first look at the
 * worktree tells. From here on each step of a named operation is logged with what it works on. */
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

/** How a failure is told that leaves conflicts: they wait for whoever resolves them. A host that has gone silent is asked
 * nothing more. */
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
