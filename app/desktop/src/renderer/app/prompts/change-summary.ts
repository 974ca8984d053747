import type { GitChangeSnapshot, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getBridge } from '../../lib/bridge.ts'
import { type LogDetails, logRendererEvent, messageOf } from '../../lib/log.ts'
import type { AppStore } from '../app-store.ts'

const warn = (event: string, details: LogDetails) =>
  logRendererEvent('warn', 'agent.renderer', event, details)

/** Adds a summary of the changed files below an answer. The answer is complete without a summary, so failures are only
 * logged. */
export function createChangeSummaries({ agent, requestQueue }: Pick<AppStore, 'agent' | 'requestQueue'>) {
  /** Snapshots of the worktree before each run, by run id. The queued prompt also stores its snapshot, in case the page
   * is reloaded during the run. */
  const baselines = new Map<string, Promise<GitChangeSnapshot | undefined>>()
  /** Summaries by run id. A stopped turn can end twice at the same time: with the response to the stop, and with its
   * own result. */
  const summaries = new Map<string, Promise<boolean>>()

  async function captureGitChangeBaseline(
    taskId: string,
    taskBinding: TaskWorkspaceBinding,
  ): Promise<GitChangeSnapshot | undefined> {
    try {
      const snapshot = await getBridge()?.workspace.getGitChangeSnapshot({ taskBinding })
      if (snapshot?.ok !== false) return snapshot
      warn('git_change_baseline_failed', { taskId, error: snapshot.error })
    } catch (error) {
      warn('git_change_baseline_error', { taskId, message: messageOf(error) })
    }
  }

  async function attachSummary(
    taskId: string,
    taskBinding: TaskWorkspaceBinding,
    runId: string,
  ): Promise<boolean> {
    const baseline = (await baselines.get(runId)) ?? requestQueue.find(runId)?.baseline
    if (!baseline) return false
    try {
      const answer = await getBridge()?.workspace.summarizeGitChanges({ taskBinding, baseline })
      if (answer?.ok === false) warn('git_change_summary_failed', { taskId, runId, error: answer.error })
      if (!answer?.ok || !answer.summary) return false
      agent.attachChangeSummaryToAssistantMessage(taskId, runId, answer.summary)
      return answer.summary.totalFiles > 0
    } catch (error) {
      warn('git_change_summary_error', { taskId, runId, message: messageOf(error) })
      return false
    }
  }

  return {
    /** Takes the snapshot. Must be called before the agent gets the prompt; the caller does not wait for the
     * snapshot. */
    begin(taskId: string, binding: TaskWorkspaceBinding, runId: string): void {
      const baseline = captureGitChangeBaseline(taskId, binding)
      baselines.set(runId, baseline)
      void baseline.then((baseline) => requestQueue.mark(({ id }) => id === runId, { baseline }))
    },
    forget(runId: string): void {
      baselines.delete(runId)
      summaries.delete(runId)
    },
    /** Resolves to true if files have changed. */
    attachGitChangeSummaryToAssistantMessage(
      taskId: string,
      taskBinding: TaskWorkspaceBinding,
      runId: string,
    ): Promise<boolean> {
      const summary = summaries.get(runId) ?? attachSummary(taskId, taskBinding, runId)
      summaries.set(runId, summary)
      return summary
    },
  }
}

export type ChangeSummaries = ReturnType<typeof createChangeSummaries>
