import { formatPathList } from './text.ts'
import type { GitOperationKind, GitOperationState } from './workspace-records.ts'

const labels: Record<GitOperationKind, string> = {
  rebase: 'Rebase',
  merge: 'Merge',
  'cherry-pick': 'Cherry-pick',
  revert: 'Revert',
  unknown: 'Git operation',
}

export const gitOperationLabel = (kind: GitOperationKind): string => labels[kind]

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
