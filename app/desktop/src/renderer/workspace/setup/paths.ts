import { pathSegment } from '@quillmere/domain/path-segment'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { getBridge } from '../../lib/bridge.ts'

/** The repository that holds a task's worktree; empty for a path outside of one. */
function stripWorktreePath(path: string): string {
  const marker = ['/.worktrees/', '\\.worktrees\\'].find((folder) => path.includes(folder))
  return marker ? path.slice(0, path.lastIndexOf(marker)) : ''
}

export const projectRepositoryPathFromTaskBinding = ({
  worktreePath,
  repoPath = '',
}: TaskWorkspaceBinding): string => stripWorktreePath(worktreePath || repoPath) || stripWorktreePath(repoPath)

/** The newest workspace of a project that is ready, for a new task to start from. */
export const reusableWorkspaceBindingForProject = (
  bindings: readonly TaskWorkspaceBinding[],
  projectId: string,
  kind: WorkspaceLocation['kind'],
): TaskWorkspaceBinding | undefined =>
  bindings
    .filter((binding) => binding.projectId === projectId && binding.setupStatus === 'ready')
    .filter(({ location }) => (location?.kind ?? 'local') === kind)
    .reduce<TaskWorkspaceBinding | undefined>(
      (newest, binding) => (newest && newest.updatedAt >= binding.updatedAt ? newest : binding),
      undefined,
    )

/** Where a task works. One on an SSH host has a local folder that stands in for its worktree. */
export async function withProxyPath(
  location: WorkspaceLocation,
  projectId: string,
  taskId: string,
): Promise<WorkspaceLocation> {
  if (location.kind === 'local') return { kind: 'local' }
  const paths = await getBridge()?.config.getLocalPaths()
  const home = paths?.homePath || '~/.quillmere_stage'
  const folders = ['runtime', 'remote-workspaces', projectId, taskId].map(safePathSegment)
  return { kind: 'ssh', target: location.target.trim(), proxyPath: joinLocalPath(home, ...folders) }
}

function joinLocalPath(root: string, ...parts: string[]): string {
  const separator = root.includes('\\') && !root.includes('/') ? '\\' : '/'
  return [root.replace(/[/\\]+$/, ''), ...parts].join(separator)
}

/** An id as one folder name. */
const safePathSegment = (id: string) => pathSegment(id, { trim: true, fallback: 'default' })
