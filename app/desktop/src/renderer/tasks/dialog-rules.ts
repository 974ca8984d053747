import type { Task } from '@quillmere/domain/cloud-records'
import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

/** The remote branch of the same name; fails for a name that no branch can have. */
export function defaultTaskTrackingBranch(workingBranch: string): string {
  const name = workingBranch
    .trim()
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
  return name && normalizeOriginRemoteBranch(`origin/${name}`)
}

/** The remote branch that a task follows: the given one under "origin/", else the one of the same name. */
export function normalizeTaskTrackingBranch(value: string | undefined, workingBranch: string): string {
  const name = (value ?? '')
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
    .replace(/^refs\/heads\//, '')
  if (!name) return defaultTaskTrackingBranch(workingBranch)
  return normalizeOriginRemoteBranch(name.startsWith('origin/') ? name : `origin/${name}`)
}

/** The branch that the dialog shows as the source of a task: the remote one of that name when there is one. */
export function branchValueForTask(task: Task, remoteBranches: readonly string[]): string {
  const source = task.sourceBranch || 'main'
  const remote = `origin/${source}`
  return !source.startsWith('origin/') && remoteBranches.includes(remote) ? remote : source
}

/** Changes whenever the dialog has to take over a binding again. */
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
