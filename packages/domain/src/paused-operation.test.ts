import { expect, test } from 'vitest'
import {
  formatGitOperationConflictMessage,
  formatGitOperationStateLabel,
  gitAbortArgs,
} from './paused-operation.ts'

test('a paused operation is named with at most three of its conflicts', () => {
  const rebase = { kind: 'rebase' as const, conflictedFiles: ['a', 'b', 'c', 'd', 'e'] }
  expect(formatGitOperationStateLabel(rebase)).toBe('Rebase is paused with conflicts: a, b, c and 2 more.')
  expect(formatGitOperationConflictMessage(rebase, '')).toBe(
    'Rebase paused with conflicts: a, b, c and 2 more. Resolve the conflicts, then continue the rebase.',
  )
  expect(gitAbortArgs(rebase)).toEqual(['rebase', '--abort'])
  expect(gitAbortArgs({ ...rebase, command: 'am' })).toEqual(['am', '--abort'])

  const unknown = { kind: 'unknown' as const, conflictedFiles: ['a', 'b', 'c'] }
  expect(formatGitOperationConflictMessage(unknown, '')).toBe(
    'Git operation paused with conflicts: a, b, c. Resolve the conflicts, then continue the operation.',
  )
  expect(gitAbortArgs(unknown)).toBeUndefined()

  const merge = { kind: 'merge' as const, conflictedFiles: [] }
  expect(formatGitOperationStateLabel(merge)).toBe('Merge is in progress.')
  expect(formatGitOperationConflictMessage(merge, 'Sync failed.')).toBe('Sync failed.')
})
