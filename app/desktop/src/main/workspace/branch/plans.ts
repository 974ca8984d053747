import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'

/** Returns the validated name of a branch of origin, with and without "origin/". */
export function targetNames(value: string) {
  const targetRemoteBranch = normalizeOriginRemoteBranch(value)
  return { targetRemoteBranch, targetBranch: targetRemoteBranch.slice('origin/'.length) }
}

/** Returns a new ref that keeps the commits which an operation removes from a branch. These refs are never deleted. */
export const taskBranchBackupRef = (taskId = '', timestampIso = new Date().toISOString()): string =>
  `refs/quillmere/backups/${safeGitRefSegment(taskId)}/${timestampIso.replace(/\D/g, '')}`

export const safeGitRefSegment = (value: string): string =>
  value
    .trim()
    .replace(/[^\w-]+/g, '-')
    .replace(/^-+|-+$/g, '') || 'task'
