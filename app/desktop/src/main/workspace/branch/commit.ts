import { cutText } from '@quillmere/domain/text'
import type {
  GitChangedFile,
  GitFileStatus,
  GitOperationResult,
  TaskCommitPreparation,
  TaskCommitRequest,
  TaskWorkspaceRequest,
  WorkspaceLocation,
} from '@quillmere/domain/workspace-records'
import { readChangedFiles } from '../git/info.ts'
import { readWorktree } from '../git/look.ts'
import { readShortHead } from '../git/refs.ts'
import { gitAt } from '../git/run.ts'
import { conflictedPaths, numstatArgs, type WorktreeStatus } from '../git/status.ts'
import { failureText, pushStep, withSteps } from '../git/steps.ts'
import { logSteps, requireTaskWorktreePath } from './task-worktree.ts'

const MAX_SUMMARY = 12_000
const MAX_MESSAGE = 500

/** What a commit would take along, with a text from which a model can write the message. Changes nothing. */
export async function prepareTaskCommit({
  taskBinding,
}: TaskWorkspaceRequest): Promise<TaskCommitPreparation> {
  try {
    const { location, path } = await requireTaskWorktreePath(taskBinding)
    const stat = ['diff', '--no-color', '--no-ext-diff', '--stat', 'HEAD', '--']
    const { changedFiles, answers } = await readCommittableChanges(location, path, [stat])
    if (changedFiles.length === 0) throw new Error(nothingToCommit)
    return {
      ok: true,
      changedFiles,
      diffSummary: buildCommitDiffSummary(changedFiles, answers[0]),
      suggestedMessage: fallbackCommitMessage(changedFiles),
    }
  } catch (error) {
    const text = failureText(error, 'Unable to prepare commit.')
    return { ok: false, changedFiles: [], diffSummary: '', suggestedMessage: '', error: text }
  }
}

const nothingToCommit = 'No changes to commit.'

/** Commits everything that is in the worktree now. */
export const commitTaskWorkspace = ({
  taskBinding,
  message,
}: TaskCommitRequest): Promise<GitOperationResult> =>
  withSteps<GitOperationResult>({ fallback: 'Commit failed.' }, async (steps) => {
    const { location, path } = await requireTaskWorktreePath(taskBinding)
    const text = sanitizeCommitMessage(message ?? '')
    if (!text) throw new Error('Commit message is required.')
    logSteps(steps, 'commit', taskBinding)
    pushStep(steps, 'info', 'Checking task worktree status...', 'validating')
    const { status } = await readWorktree(location, path)
    assertNoConflictsForCommit(status)
    if (status.entries.length === 0) throw new Error(nothingToCommit)

    pushStep(steps, 'info', 'Staging current task branch changes...', 'creating-worktree')
    await gitAt(location, path, ['add', '-A'])
    pushStep(steps, 'info', 'Creating commit...', 'creating-worktree')
    await gitAt(location, path, ['commit', '-m', text])
    const commitHash = await readShortHead(location, path)
    pushStep(steps, 'success', `Committed ${commitHash}.`, 'ready')
    return { commitHash, message: text }
  })

/** The changes of a worktree without conflicts, together with the answers of further reading commands. */
export async function readCommittableChanges(
  location: WorkspaceLocation,
  path: string,
  commands: string[][] = [],
): Promise<{ changedFiles: GitChangedFile[]; answers: (string | undefined)[] }> {
  const { status, answers } = await readWorktree(location, path, [numstatArgs, ...commands])
  assertNoConflictsForCommit(status)
  const changedFiles = await readChangedFiles(location, path, status, answers[0])
  return { changedFiles, answers: answers.slice(1) }
}

function assertNoConflictsForCommit(status: WorktreeStatus): void {
  const conflicts = conflictedPaths(status)
  if (conflicts.length > 0)
    throw new Error(`Resolve current Git conflicts before Commit: ${conflicts.join(', ')}`)
}

export function buildCommitDiffSummary(changedFiles: GitChangedFile[], stat = ''): string {
  const files = changedFiles.map(
    ({ status, path, additions, deletions }) => `${status} ${path} +${additions} -${deletions}`,
  )
  const end = stat.trim() ? ['', stat.trim()] : []
  return cutText(['Changed files:', ...files, ...end].join('\n'), MAX_SUMMARY)
}

export function fallbackCommitMessage(changedFiles: GitChangedFile[]): string {
  const [first, ...others] = changedFiles
  if (!first) return 'Update task files'
  if (others.length === 0) return `${commitVerb(first.status)} ${first.path}`
  const counts = new Map<GitFileStatus, number>()
  for (const { status } of changedFiles) counts.set(status, (counts.get(status) ?? 0) + 1)
  // Of equal numbers the one that comes first in the list wins.
  const [most] = [...counts].sort(([, left], [, right]) => right - left)[0]!
  return `${commitVerb(most)} ${changedFiles.length} files`
}

const verbs: Record<GitFileStatus, string> = {
  added: 'Add',
  deleted: 'Remove',
  renamed: 'Rename',
  modified: 'Update',
}
const commitVerb = (status: GitFileStatus): string => verbs[status]

/** Each line becomes a paragraph of its own. */
export const sanitizeCommitMessage = (text: string): string =>
  cutText(
    text
      .split(/\r?\n/)
      .map((line) => line.trim())
      .filter(Boolean)
      .join('\n\n'),
    MAX_MESSAGE,
  )
