import type { GitOperationKind, GitOperationState } from './workspace-records.ts'

/** What a user can do on a task's branch. Nobody else may be in the worktree while its tree changes. Those with a target
 * work with a branch of origin that the user names. */
export const gitOperations = {
  commit: { changesTree: true, hasTarget: false },
  reset: { changesTree: true, hasTarget: false },
  fetch: { changesTree: false, hasTarget: false },
  rebase: { changesTree: true, hasTarget: true },
  /** Rebases and pushes; shown as "Sync & Push". */
  sync: { changesTree: true, hasTarget: true },
  'force-push': { changesTree: true, hasTarget: true },
  replace: { changesTree: true, hasTarget: true },
  abort: { changesTree: true, hasTarget: false },
} as const

export type GitAction = keyof typeof gitOperations
export type BranchAction = {
  [Action in GitAction]: (typeof gitOperations)[Action]['hasTarget'] extends true ? Action : never
}[GitAction]

export const isBranchAction = (action: GitAction | undefined): action is BranchAction =>
  action !== undefined && gitOperations[action]?.hasTarget

const labels: Record<GitOperationKind, string> = {
  rebase: 'Rebase',
  merge: 'Merge',
  'cherry-pick': 'Cherry-pick',
  revert: 'Revert',
  unknown: 'Git operation',
}

export const gitOperationLabel = (kind: GitOperationKind): string => labels[kind]

/** At most three paths. */
export function formatPathList(paths: string[]): string {
  const more = paths.length - 3
  return paths.slice(0, 3).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

export const formatGitOperationStateLabel = ({ kind, conflictedFiles }: GitOperationState): string =>
  conflictedFiles.length > 0
    ? `${labels[kind]} is paused with conflicts: ${formatPathList(conflictedFiles)}.`
    : `${labels[kind]} is in progress.`

export const formatGitOperationConflictMessage = (
  { kind, conflictedFiles }: GitOperationState,
  fallback: string,
): string =>
  conflictedFiles.length > 0
    ? `${labels[kind]} paused with conflicts: ${formatPathList(conflictedFiles)}. Resolve the conflicts, then continue the ${kind === 'unknown' ? 'operation' : kind}.`
    : fallback

export const gitAbortArgs = ({ kind, command }: GitOperationState): string[] | undefined =>
  kind === 'unknown' ? undefined : [command ?? kind, '--abort']

const progressLine =
  /^(remote: )?((Enumerating|Counting|Compressing|Receiving|Resolving|Writing|Unpacking|Updating|Filtering) \w+:.*\d|Total \d|Delta compression|Preparing worktree |Rebasing \(|(From|To) \S+$)/

/** What Git says of a failure, without the command and the progress that stand before it. */
export function gitFailureReason(message: string): string {
  const output = message.replace(/^git .*? failed with code \w+: /s, '')
  const lines = output.split(/[\r\n]+/).filter((line) => line.trim() && !progressLine.test(line.trim()))
  return lines.join('\n') || message
}

/** The last thing that Git says of a failure, for where one line has to do. What follows "fatal:" is advice. */
export function gitFailureSentence(message: string): string {
  const lines = gitFailureReason(message).split('\n')
  const found = lines.findLast((line) => /^(fatal|error): /.test(line)) ?? lines.at(-1)!
  return found.replace(/^(fatal|error): /, '').trim()
}
