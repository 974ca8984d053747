import type { GitChangeSnapshot, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { getBridge } from '../../lib/bridge.ts'
import { type LogDetails, logRendererEvent, messageOf } from '../../lib/log.ts'
import type { AppStore } from '../app-store.ts'

const warn = (event: string, details: LogDetails) =>
  logRendererEvent('warn', 'agent.renderer', event, details)

/** Adds a list of the changed files to the agent's answers. Errors are only logged, because an answer is complete
 * without the list. */
export function createChangeSummaries({ agent, requestQueue }: Pick<AppStore, 'agent' | 'requestQueue'>) {
  /** State of the worktree's files before the agent started on a prompt, by the prompt's ID. The state is also
   * stored with the queued prompt, so that it is still known if the page is reloaded while the agent works. */
  const baselines = new Map<string, Promise<GitChangeSnapshot | undefined>>()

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

  /** Compares the worktree with its state before the prompt, and adds the list of changed files to the agent's
   * answer. Resolves to true if files have changed. */
  async function attachGitChangeSummaryToAssistantMessage(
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
    /** Records the state of the worktree's files. Must be called before the agent gets the prompt, but the caller
     * need not wait until the recording is complete. */
    begin(taskId: string, binding: TaskWorkspaceBinding, runId: string): void {
      const baseline = captureGitChangeBaseline(taskId, binding)
      baselines.set(runId, baseline)
      void baseline.then((baseline) => requestQueue.mark(({ id }) => id === runId, { baseline }))
    },
    forget: (runId: string) => void baselines.delete(runId),
    attachGitChangeSummaryToAssistantMessage,
  }
}

export type ChangeSummaries = ReturnType<typeof createChangeSummaries>
