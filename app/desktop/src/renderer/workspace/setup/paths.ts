import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'

/** The repository that holds a task's worktree; empty for a path outside of one. */
function stripWorktreePath(path: string): string {
  const marker = ['/.worktrees/', '\\.worktrees\\'].find((folder) => path.includes(folder))
  return marker ? path.slice(0, path.lastIndexOf(marker)) : ''
}

export const projectRepositoryPathFromTaskBinding = ({
  worktreePath,
  repoPath = '',
}: TaskWorkspaceBinding): string => stripWorktreePath(worktreePath || repoPath) || stripWorktreePath(repoPath)

/** Empty for a path without a parent. Windows paths exist only on this machine. */
export function parentPathForLocation(location: WorkspaceLocation | undefined, path: string): string {
  const isWindowsPath =
    normalizeWorkspaceLocation(location).kind === 'local' && path.includes('\\') && !path.includes('/')
  const whole = path.replace(/[\\/]+$/, '')
  const end = whole.lastIndexOf(isWindowsPath ? '\\' : '/')
  return end > 0 ? whole.slice(0, end) : ''
}
