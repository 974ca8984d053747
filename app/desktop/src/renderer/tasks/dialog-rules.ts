import type { Task } from '@quillmere/domain/cloud-records'
import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

/** Returns the remote branch that has the same name as the working branch: "origin/fix" for "fix". Throws if the name
 * is invalid. */
export function defaultTaskTrackingBranch(workingBranch: string): string {
  const name = workingBranch
    .trim()
    .replace(/^refs\/heads\//, '')
    .replace(/^origin\//, '')
  return name && normalizeOriginRemoteBranch(`origin/${name}`)
}

/** Returns the remote branch that the task is pushed to, such as "origin/fix". If `value` is empty, that branch has
 * the same name as the working branch. */
export function normalizeTaskTrackingBranch(value: string | undefined, workingBranch: string): string {
  const name = (value ?? '')
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
    .replace(/^refs\/heads\//, '')
  if (!name) return defaultTaskTrackingBranch(workingBranch)
  return normalizeOriginRemoteBranch(name.startsWith('origin/') ? name : `origin/${name}`)
}

/** Returns the task's source branch as the dialog shows it: "origin/main" for "main", if the remote has that branch. */
export function branchValueForTask(task: Task, remoteBranches: readonly string[]): string {
  const source = task.sourceBranch || 'main'
  const remote = `origin/${source}`
  return !source.startsWith('origin/') && remoteBranches.includes(remote) ? remote : source
}

/** Returns a text that changes whenever a different repository, worktree or machine is stored for the task. The
 * dialog then updates its workspace fields. */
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
