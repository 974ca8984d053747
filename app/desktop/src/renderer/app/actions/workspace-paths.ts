import { pathSegment } from '@quillmere/domain/path-segment'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { getBridge } from '../../lib/bridge.ts'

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

/** The local folder that stands in for the worktree of a task on an SSH host. */
export async function defaultRemoteProxyPath(projectId: string, taskId: string): Promise<string> {
  const paths = await getBridge()?.config.getLocalPaths()
  const home = paths?.homePath || '~/.quillmere_stage'
  return joinLocalPath(
    home,
    'runtime',
    'remote-workspaces',
    safePathSegment(projectId),
    safePathSegment(taskId),
  )
}

function joinLocalPath(root: string, ...parts: string[]): string {
  const separator = root.includes('\\') && !root.includes('/') ? '\\' : '/'
  return [root.replace(/[/\\]+$/, ''), ...parts].join(separator)
}

/** An id as one folder name. */
const safePathSegment = (id: string) =>
  pathSegment(id, { allowed: /[A-Za-z0-9._-]/, join: '_', max: 160, trimEnds: '_', fallback: 'default' })
