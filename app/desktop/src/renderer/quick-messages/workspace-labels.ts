import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import { separatorOf } from '../lib/path-parts.ts'
import { t } from '../text/t.ts'

/** Shortens a path to its last two parts: ".../code/app". */
export function shortenPath(path: string): string {
  const separator = separatorOf(path)
  const collapsed = path.replace(/\/+/g, '/')
  const parts = collapsed.split(separator).filter(Boolean)
  return parts.length > 2 ? ['...', ...parts.slice(-2)].join(separator) : collapsed
}

/** Returns the short label of a workspace for the page's header. `folder` is the local folder in which the agent
 * works. */
export function formatWorkspaceHeaderLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${shortenPath(workspace.path)}`
  return workspace.path ? shortenPath(folder || workspace.path) : t('quickMessageLocalWorkspaceShort')
}

/** Returns the label of a workspace with its full path. */
export function formatWorkspacePathLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${workspace.path}`
  return folder || workspace.path || t('quickMessageLocalWorkspaceShort')
}
