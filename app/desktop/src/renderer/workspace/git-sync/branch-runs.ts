import { plainBranchName } from '@quillmere/domain/origin-branch'
import { untrack } from 'solid-js'
import { messageOf } from '../../lib/log.ts'
import { trackingRemoteBranch } from './branches.ts'
import type { GitSyncControllerInput } from './controller.ts'
import { gitResultStatus, gitRunTexts, operationSteps, syncMergeResultSummary } from './operations.ts'
import { type GitSubject, runGitOperation } from './run.ts'

/** The operations that need a remote branch, as the branch dialog starts them. */
export function createBranchRuns(input: GitSyncControllerInput) {
  /** What may have changed while Git worked must not be written back as it was. */
  const newest = ({ task, binding }: GitSubject): GitSubject =>
    untrack(() => {
      const [shownTask, shownBinding] = [input.task(), input.binding()]
      return {
        task: shownTask?.id === task.id ? shownTask : task,
        binding: shownBinding?.taskId === task.id ? shownBinding : binding,
      }
    })

  /** Rebases, and pushes in the mode "merge". A branch that was pushed to becomes the task's tracking branch. */
  function syncBranch(given: GitSubject, target: string, mode: 'rebase' | 'merge'): Promise<void> {
    const push = mode === 'merge'
    const tracking = trackingRemoteBranch(given.task, given.binding, untrack(input.gitInfo))
    return runGitOperation(
      mode,
      given,
      input,
      async ({ workspace, taskBinding, subject }) => {
        const answer = await workspace.syncMergeTask({ taskBinding, targetRemoteBranch: target, push })
        const outcome = {
          status: gitResultStatus(answer.ok, answer.operationState),
          summary: syncMergeResultSummary(answer, push),
          commitHash: answer.finalHead,
          error: answer.error,
          steps: operationSteps(answer.steps),
        }
        if (!answer.ok || !push || target === tracking) return outcome
        try {
          subject.task = await input.onUpdateTrackingBranch(newest(given).task, target)
          return outcome
        } catch (error) {
          // The push went through all the same, and the record says so.
          return { ...outcome, status: 'failed', error: messageOf(error) || gitRunTexts[mode].error }
        }
      },
      { targetBranch: target },
    )
  }

  const forcePush = (given: GitSubject, target: string): Promise<void> =>
    runGitOperation(
      'force-push',
      given,
      input,
      async ({ workspace, taskBinding }) => {
        const answer = await workspace.forcePushTask({ taskBinding, targetRemoteBranch: target })
        const { ok, finalHead, backupRef, error, steps } = answer
        return {
          status: gitResultStatus(ok),
          summary: ok
            ? `Overwrote ${target}; the previous remote HEAD is recoverable from ${backupRef}.`
            : gitRunTexts['force-push'].stopped,
          commitHash: finalHead,
          backupRef,
          error,
          steps: operationSteps(steps),
        }
      },
      { targetBranch: target },
    )

  const replaceBranch = (given: GitSubject, target: string): Promise<void> =>
    runGitOperation(
      'replace',
      given,
      input,
      async ({ workspace, taskBinding, subject }) => {
        const answer = await workspace.replaceTaskBranch({ taskBinding, targetRemoteBranch: target })
        const { ok, finalHead, backupRef, error, steps } = answer
        const outcome = { commitHash: finalHead, backupRef, steps: operationSteps(steps) }
        const { stopped, error: unknownError } = gitRunTexts.replace
        if (!ok) return { ...outcome, status: 'failed', summary: stopped, error: error || unknownError }
        subject.binding = {
          ...newest(given).binding,
          baseBranch: plainBranchName(target),
          updatedAt: new Date().toISOString(),
        }
        input.onSetWorkspaceBinding(subject.binding, { refreshGitInfo: false })
        return {
          ...outcome,
          status: 'success',
          summary: 'The task branch now matches the selected remote branch.',
        }
      },
      { targetBranch: target },
    )

  return { syncBranch, forcePush, replaceBranch }
}
