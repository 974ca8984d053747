import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import { separatorOf } from '@quillmere/domain/file-path'
import { t } from '../text/t.ts'

/** The last two parts of a path. */
export function shortenPath(path: string): string {
  const separator = separatorOf(path)
  const collapsed = path.replace(/\/+/g, '/')
  const parts = collapsed.split(separator).filter(Boolean)
  return parts.length > 2 ? ['...', ...parts.slice(-2)].join(separator) : collapsed
}

export function formatWorkspaceHeaderLabel(workspace: QuickMessageWorkspace): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${shortenPath(workspace.path)}`
  return workspace.path ? shortenPath(workspace.path) : t('quickMessageLocalWorkspaceShort')
}

/** The whole path; that of the chat's own folder where the user has chosen none. */
export function formatWorkspacePathLabel(workspace: QuickMessageWorkspace, ownFolder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${workspace.path}`
  return workspace.path || ownFolder || t('quickMessageLocalWorkspaceShort')
}
