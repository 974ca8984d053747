import { bindingLocation, bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { SetupStep, TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { missingWorktree, worktreeExists } from '../git/look.ts'
import { setupLogContexts } from '../git/steps.ts'

export interface TaskPlace {
  location: WorkspaceLocation
  path: string
}

/** The worktree that a branch operation works in. On an SSH host nothing is asked yet: there the first look at the
 * worktree tells. */
export async function requireTaskWorktreePath(binding: TaskWorkspaceBinding | undefined): Promise<TaskPlace> {
  const location = bindingLocation(binding)
  const path = bindingWorktreePath(binding)
  if (!path) throw new Error('Task worktree is not set up.')
  if (location.kind === 'local' && !(await worktreeExists(location, path))) throw new Error(missingWorktree)
  return { location, path }
}

/** From here on each step of an operation is logged with what it works on. */
export function logSteps(
  steps: SetupStep[],
  operation: string,
  binding: TaskWorkspaceBinding | undefined,
  details: object = {},
): void {
  setupLogContexts.set(steps, {
    operation,
    taskId: binding?.taskId,
    projectId: binding?.projectId,
    worktreePath: bindingWorktreePath(binding),
    ...details,
  })
}
