import { gitOperationLabel } from '@quillmere/domain/git-operation'
import type { GitOperationState } from '@quillmere/domain/workspace-records'
import type { CommitMessageResult } from '../commit-message.ts'
import { logWorkspaceEvent } from '../log.ts'
import type { GitSyncControllerInput } from './controller.ts'
import { gitResultStatus, gitRunTexts, operationSteps } from './operations.ts'
import { type GitSubject, runGitOperation } from './run.ts'

/** The operations that need nothing but the worktree. */
export function createWorktreeRuns(input: GitSyncControllerInput) {
  /** Commits everything, with a message that a model writes. */
  const commit = (given: GitSubject): Promise<void> =>
    runGitOperation('commit', given, input, async ({ workspace, taskBinding, report }) => {
      const prepared = await workspace.prepareTaskCommit({ taskBinding })
      if (!prepared.ok) throw new Error(prepared.error || 'Unable to prepare commit.')
      report({ summary: 'Generating a commit message.', filesChanged: prepared.changedFiles.length })

      const { diffSummary, suggestedMessage: fallback } = prepared
      const generated: CommitMessageResult = diffSummary
        ? await input.onGenerateCommitMessage({ binding: taskBinding, diffSummary, fallback })
        : { message: fallback }
      const notice = generated.notice
        ? [{ level: 'info' as const, message: generated.notice, at: new Date().toISOString() }]
        : []
      if (notice.length > 0) report({ steps: notice })

      const answer = await workspace.commitTask({ taskBinding, message: generated.message })
      const { ok, message, commitHash, operationState, error, steps } = answer
      const stopped = operationState ? 'The next commit has conflicts too.' : gitRunTexts.commit.stopped
      return {
        status: gitResultStatus(ok, operationState),
        summary: ok ? message || 'Created the task commit.' : stopped,
        commitHash,
        error,
        steps: [...notice, ...operationSteps(steps)],
      }
    })

  /** Throws away what is not committed. */
  function reset(given: GitSubject, filesChanged: number): Promise<void> {
    const { taskId, projectId, worktreePath } = given.binding
    logWorkspaceEvent('warn', 'reset_task_changes_confirmed', { taskId, projectId, worktreePath })
    return runGitOperation(
      'reset',
      given,
      input,
      async ({ workspace, taskBinding }) => {
        const { ok, error, steps } = await workspace.resetTaskChanges({ taskBinding })
        const summary = ok ? 'Uncommitted changes were discarded.' : gitRunTexts.reset.stopped
        return { status: gitResultStatus(ok), summary, error, steps: operationSteps(steps) }
      },
      { filesChanged },
    )
  }

  const fetch = (given: GitSubject): Promise<void> =>
    runGitOperation('fetch', given, input, async ({ workspace, taskBinding }) => {
      const { ok, branches, error, steps = [] } = await workspace.fetchRemoteBranches({ taskBinding })
      const count = branches.length > 0 ? ` (${branches.length} branches)` : ''
      const summary = ok ? `Remote branch information refreshed${count}.` : gitRunTexts.fetch.stopped
      return { status: gitResultStatus(ok), summary, error, steps: operationSteps(steps) }
    })

  /** Takes a paused operation back. */
  function abort(given: GitSubject, { kind, conflictedFiles }: GitOperationState): Promise<void> {
    const { taskId, worktreePath } = given.binding
    const details = { taskId, operation: kind, conflictedFiles, worktreePath }
    logWorkspaceEvent('warn', 'abort_git_operation_requested', details)
    const label = gitOperationLabel(kind)
    const stopped = `${label} could not be aborted.`
    return runGitOperation(
      'abort',
      given,
      input,
      async ({ workspace, taskBinding }) => {
        const { ok, operationState, error, steps } = await workspace.abortGitOperation({ taskBinding })
        const summary = ok ? `${label} was aborted.` : stopped
        return { status: gitResultStatus(ok, operationState), summary, error, steps: operationSteps(steps) }
      },
      {
        title: `Abort ${label}`,
        summary: `Stopping the current ${label.toLowerCase()} and restoring the task branch.`,
        stopped,
      },
    )
  }

  return { commit, reset, fetch, abort }
}
