import type { QuickMessageWorkspace } from '@quillmere/domain/cloud-records'
import { separatorOf } from '../lib/path-parts.ts'
import { t } from '../text/t.ts'

/** The last two parts of a path. */
export function shortenPath(path: string): string {
  const separator = separatorOf(path)
  const collapsed = path.replace(/\/+/g, '/')
  const parts = collapsed.split(separator).filter(Boolean)
  return parts.length > 2 ? ['...', ...parts.slice(-2)].join(separator) : collapsed
}

/** `folder` is where the agent works on this machine. */
export function formatWorkspaceHeaderLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${shortenPath(workspace.path)}`
  return workspace.path ? shortenPath(folder || workspace.path) : t('quickMessageLocalWorkspaceShort')
}

/** The whole path. */
export function formatWorkspacePathLabel(workspace: QuickMessageWorkspace, folder: string): string {
  if (workspace.kind === 'ssh') return `${workspace.target}:${workspace.path}`
  return folder || workspace.path || t('quickMessageLocalWorkspaceShort')
}
