import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import { separatorOf } from '../lib/path-parts.ts'
import { t } from '../text/t.ts'

/** Shortens a path to its last two parts. */
export function shortenPath(path: string): string {
  const separator = separatorOf(path)
  const collapsed = path.replace(/\/+/g, '/')
  const parts = collapsed.split(separator).filter(Boolean)
  return parts.length > 2 ? ['...', ...parts.slice(-2)].join(separator) : collapsed
}

/** Short label for the header. `folder` is the local folder in which the agent works. */
export function formatWorkspaceHeaderLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${shortenPath(workspace.path)}`
  return workspace.path ? shortenPath(folder || workspace.path) : t('quickMessageLocalWorkspaceShort')
}

/** Label with the full path. */
export function formatWorkspacePathLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${workspace.path}`
  return folder || workspace.path || t('quickMessageLocalWorkspaceShort')
}
