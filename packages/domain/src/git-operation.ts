import type { GitOperationKind, GitOperationState } from './workspace-records.ts'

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
