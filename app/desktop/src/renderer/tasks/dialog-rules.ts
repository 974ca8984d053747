import type { Task } from '@quillmere/domain/cloud-records'
import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

/** Returns the remote branch with the name of the working branch. Throws if the name is not valid. */
export function defaultTaskTrackingBranch(workingBranch: string): string {
  const name = workingBranch
    .trim()
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
  return name && normalizeOriginRemoteBranch(`origin/${name}`)
}

/** Returns the remote branch that a task tracks: the given one under "origin/", or the one with the name of the working
 * branch if none is given. */
export function normalizeTaskTrackingBranch(value: string | undefined, workingBranch: string): string {
  const name = (value ?? '')
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
    .replace(/^refs\/heads\//, '')
  if (!name) return defaultTaskTrackingBranch(workingBranch)
  return normalizeOriginRemoteBranch(name.startsWith('origin/') ? name : `origin/${name}`)
}

/** Returns the source branch as the dialog shows it: the remote branch of that name, if there is one. */
export function branchValueForTask(task: Task, remoteBranches: readonly string[]): string {
  const source = task.sourceBranch || 'main'
  const remote = `origin/${source}`
  return !source.startsWith('origin/') && remoteBranches.includes(remote) ? remote : source
}

/** Returns a key that changes whenever the dialog has to read the binding again. */
export function workspaceBindingKey({
  taskId,
  updatedAt,
  repoPath,
  worktreePath,
  location,
}: TaskWorkspaceBinding): string {
  const target = location?.kind === 'ssh' ? location.target : ''
  return [taskId, updatedAt, repoPath, worktreePath, location?.kind, target]
    .map((part) => part ?? '')
    .join(':')
}
