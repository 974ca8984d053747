import { normalizeOriginRemoteBranch } from '@quillmere/domain/origin-branch'

interface PlanInput {
  targetRemoteBranch: string
  taskId?: string
  timestampIso?: string
}

export function buildForcePushTaskBranchPlan(input: PlanInput & { expectedRemoteHead: string }) {
  const head = input.expectedRemoteHead.trim()
  const target = targetNames(input.targetRemoteBranch)
  if (!/^([\da-f]{40}|[\da-f]{64})$/i.test(head))
    throw new Error('Unable to verify the current remote branch head.')
  const remoteRef = `refs/heads/${target.targetBranch}`
  return {
    ...target,
    remoteRef,
    backupRef: taskBranchBackupRef(input.taskId, input.timestampIso),
    leaseArg: `--force-with-lease=${remoteRef}:${head}`,
  }
}

export function buildReplaceTaskBranchPlan(input: PlanInput) {
  const target = targetNames(input.targetRemoteBranch)
  return {
    ...target,
    backupRef: taskBranchBackupRef(input.taskId, input.timestampIso),
    resetRef: `refs/remotes/${target.targetRemoteBranch}`,
  }
}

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
