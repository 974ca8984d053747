import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'

/** The checked name of a branch of origin, and the same without "origin/". */
export function targetNames(value: string) {
  const targetRemoteBranch = normalizeOriginRemoteBranch(value)
  return { targetRemoteBranch, targetBranch: targetRemoteBranch.slice('origin/'.length) }
}

/** Where the commits are kept that an operation takes off a branch. Nothing ever deletes these refs. */
export const taskBranchBackupRef = (taskId = '', timestampIso = new Date().toISOString()): string =>
  `refs/quillmere/backups/${safeGitRefSegment(taskId)}/${timestampIso.replace(/\D/g, '')}`

export const safeGitRefSegment = (value: string): string =>
  value
    .trim()
    .replace(/[^\w-]+/g, '-')
    .replace(/^-+|-+$/g, '') || 'task'
