import { expect, test } from 'vitest'
import {
  formatGitOperationConflictMessage,
  formatGitOperationStateLabel,
  gitAbortArgs,
  gitFailureReason,
  gitFailureSentence,
} from './git-operation.ts'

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

test('a failure of Git begins with its reason', () => {
  const output = [
    'remote: Enumerating objects: 4, done.        \rremote: Counting objects:  25% (1/4)        ',
    'To /srv/app.git\n ! [rejected]        HEAD -> main (fetch first)\nerror: failed to push some refs',
  ].join('\n')
  expect(gitFailureReason(`git -C /a b push origin failed with code 1: ${output}`)).toBe(
    ' ! [rejected]        HEAD -> main (fetch first)\nerror: failed to push some refs',
  )
  for (const text of ['Remote branch origin/x was not found.', 'git -C /a fetch failed with code 1: '])
    expect(gitFailureReason(text)).toBe(text)
  const refused =
    "fatal: '/x' does not appear to be a git repository\nfatal: Could not read from remote repository.\n\nPlease make sure you have the correct access rights\nand the repository exists."
  expect(gitFailureSentence(`git ls-remote failed with code 128: ${refused}`)).toBe(
    'Could not read from remote repository.',
  )
  expect(gitFailureSentence('No network.')).toBe('No network.')
})
