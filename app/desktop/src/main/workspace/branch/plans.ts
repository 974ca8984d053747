import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'

/** Validates the name of a branch of origin. Returns it with and without "origin/". */
export function targetNames(value: string) {
  const targetRemoteBranch = normalizeOriginRemoteBranch(value)
  return { targetRemoteBranch, targetBranch: targetRemoteBranch.slice('origin/'.length) }
}

/** Returns the name of a new ref for commits that an operation removes from a branch. Such backup refs are never
 * deleted. */
export const taskBranchBackupRef = (taskId = '', timestampIso = new Date().toISOString()): string =>
  `refs/quillmere/backups/${safeGitRefSegment(taskId)}/${timestampIso.replace(/\D/g, '')}`

export const safeGitRefSegment = (value: string): string =>
  value
    .trim()
    .replace(/[^\w-]+/g, '-')
    .replace(/^-+|-+$/g, '') || 'task'
