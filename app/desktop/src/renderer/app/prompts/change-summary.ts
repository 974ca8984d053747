import type { GitChangeSnapshot, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getBridge } from '../../lib/bridge.ts'
import { type LogDetails, logRendererEvent, messageOf } from '../../lib/log.ts'
import type { AppStore } from '../app-store.ts'

const warn = (event: string, details: LogDetails) =>
  logRendererEvent('warn', 'agent.renderer', event, details)

/** Tells under an answer which files its turn changed. Without that an answer is as good as ever, so a failure
 * only goes to the log. */
export function createChangeSummaries({ agent, requestQueue }: Pick<AppStore, 'agent' | 'requestQueue'>) {
  /** By run, how the worktree was before it. The run's prompt keeps it for a page that is loaded meanwhile. */
  const baselines = new Map<string, Promise<GitChangeSnapshot | undefined>>()
  /** By run. A turn that is stopped can end twice at the same time: as the answer to the stop, and as its own result. */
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
    /** To be called before the agent is asked; nobody waits for it. */
    begin(taskId: string, binding: TaskWorkspaceBinding, runId: string): void {
      const baseline = captureGitChangeBaseline(taskId, binding)
      baselines.set(runId, baseline)
      void baseline.then((baseline) => requestQueue.mark(({ id }) => id === runId, { baseline }))
    },
    forget(runId: string): void {
      baselines.delete(runId)
      summaries.delete(runId)
    },
    /** Returns whether files have changed. */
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
