import type {
  LocalLocation,
  SshLocation,
  TaskWorkspaceBinding,
  WorkspaceLocation,
} from './workspace-records.ts'

/** The one form in which locations are compared and used. Everything that is not local counts as SSH. */
export function normalizeWorkspaceLocation(
  location: WorkspaceLocation | null | undefined,
): LocalLocation | Required<SshLocation> {
  if (!location || location.kind === 'local') return { kind: 'local' }
  return { kind: 'ssh', target: (location.target ?? '').trim(), proxyPath: (location.proxyPath ?? '').trim() }
}

export const isSshWorkspace = (location: WorkspaceLocation | null | undefined): boolean =>
  normalizeWorkspaceLocation(location).kind === 'ssh'

export const bindingLocation = (binding: TaskWorkspaceBinding | null | undefined) =>
  normalizeWorkspaceLocation(binding?.location)

/** Empty when the task has no worktree. */
export const bindingWorktreePath = (binding: TaskWorkspaceBinding | null | undefined): string =>
  binding?.worktreePath || binding?.repoPath || ''
