import type { AgentTurnResult } from '@quillmere/domain/agent-turn'
import type { RemoteCommandUpdate, Task } from '@quillmere/domain/cloud-records'
import { logRendererEvent } from '../../lib/log.ts'
import type { Page } from '../page.ts'
import type { RemoteCommandDispatch } from '../remote-commands/worker.ts'
import type { KeepAgentThread } from './agent-thread.ts'
import type { ChangeSummaries } from './change-summary.ts'
import type { MessageSync } from './message-sync.ts'
import type { TaskTurnState } from './records.ts'
import { matchingRecoveredTaskTurnRunId } from './recovered-turn.ts'
import type { RemoteCommandReports } from './request-queue.ts'
import type { TaskTurns } from './turn-state.ts'

const ERROR_SHOWN_MS = 3000

/** One prompt on its way, as long as somebody waits for its answer. */
export interface PromptRun {
  taskId: string
  /** Nothing for a turn that was found running in a task which is not listed. */
  task: Task | undefined
  runId: string
  remoteCommand?: RemoteCommandDispatch
  /** The model is paid from the user's balance. */
  isBilled?: boolean
}

interface Parts {
  turns: TaskTurns
  changes: ChangeSummaries
  messageSync: MessageSync
  remoteCommands: RemoteCommandReports
  keepAgentThread: KeepAgentThread
  /** The turn that the user stopped is over. */
  endStoppedTurn: (turn: TaskTurnState) => void
  /** The main process says that a turn runs which the page does not know. */
  lookForTurn: (taskId: string, reason: string) => void
  drainNextQueuedRequest: (taskId: string) => void
}

const isInsufficientBalanceError = (message: string): boolean =>
  /insufficient_balance|balance has been used up|payment required|status 402/i.test(message)

/** Of any agent. */
const isTurnAlreadyRunningError = (message: string): boolean =>
  /turn is already running for this task/i.test(message)

/** Puts what becomes of a turn where it belongs: into the conversation of its task, or nowhere when the turn has
 * been ended meanwhile. */
export function createTurnResults(page: Page, parts: Parts) {
  const { agent, codexProgress, agentStream } = page
  const { turns, changes, messageSync } = parts
  const bindingOf = (taskId: string) => page.workspaceBindings.bindingForTask(taskId)

  async function receive(run: PromptRun, result: AgentTurnResult): Promise<void> {
    const { taskId, runId } = run
    if (run.isBilled) void page.balance.refreshBillingBalance()
    const turn = turnOfResult(run, result)
    logRendererEvent('info', 'agent.renderer', 'codex_result_received', {
      taskId,
      runId,
      ok: result.ok,
      threadId: result.threadId,
      turnId: result.turnId,
      finalMessageLength: result.finalMessage?.length ?? 0,
      eventCount: result.events.length,
      runMatches: turn?.runId === runId,
    })
    if (!turn || turn.phase === 'stopping') {
      changes.forget(runId)
      if (turn) parts.endStoppedTurn(turn)
      else logRendererEvent('warn', 'agent.renderer', 'codex_result_ignored', { taskId, runId })
      return
    }
    if (result.ok) await complete(run, turn, result)
    else refuse(run, turn, result)
  }

  /** The turn that a result ends. After a failed stop, or a new sign-in, that is one that was found running. */
  function turnOfResult({ taskId, runId }: PromptRun, result: AgentTurnResult): TaskTurnState | undefined {
    const turn = turns.turnOf(taskId)
    const isOwner = turn && [runId, matchingRecoveredTaskTurnRunId(turn, result)].includes(turn.runId)
    return isOwner ? turn : undefined
  }

  async function complete(run: PromptRun, turn: TaskTurnState, result: AgentTurnResult): Promise<void> {
    const { taskId, task } = run
    const { threadId, finalMessage = '', attachments = [] } = result
    codexProgress.update(taskId, 'success', 'Codex completed the response.', threadId)
    codexProgress.scheduleClear(taskId)
    agentStream.flush(taskId)
    const binding = bindingOf(taskId)
    const hasAnswer = finalMessage.trim() || attachments.length || agent.hasAssistantStream(taskId)
    if (hasAnswer) {
      const durationMs = turns.taskTurnDurationMs(taskId)
      const messageId = agent.completePrompt({ id: taskId }, binding, finalMessage, attachments, durationMs)
      parts.keepAgentThread(taskId, threadId)
      turns.markAnswered(taskId, turn.runId)
      // The next prompt would change the worktree that is being compared.
      if (binding)
        await changes.attachGitChangeSummaryToAssistantMessage(taskId, messageId, binding, run.runId)
      report(run, 'command_finished')
    } else {
      changes.forget(run.runId)
      const text = 'Codex completed without a final response.'
      agent.failPrompt({ id: taskId }, binding, text)
      parts.keepAgentThread(taskId, threadId)
      report(run, 'command_failed', text)
      logRendererEvent('warn', 'agent.renderer', 'codex_empty_final_message', { taskId })
    }
    messageSync.scheduleTaskMessageSyncById(taskId)
    void page.refreshTaskGitInfo(task)
    // The user may have stopped what was left of the turn, and begun another one.
    if (turns.turnOf(taskId)?.runId !== turn.runId) return
    turns.finishTaskTurn(taskId, turn.runId, 'completed', { reason: 'codex_result_ok' })
    if (hasAnswer) parts.drainNextQueuedRequest(taskId)
  }

  function refuse(run: PromptRun, turn: TaskTurnState, result: AgentTurnResult): void {
    const { taskId, task } = run
    const text = result.error || 'Codex request failed.'
    if (isInsufficientBalanceError(text)) page.dialogs.showInsufficientBalanceDialog()
    const isTaken = isTurnAlreadyRunningError(text)
    codexProgress.update(taskId, 'error', text, result.threadId, !isTaken)
    if (!isTaken) codexProgress.scheduleClear(taskId, ERROR_SHOWN_MS)
    fail({ ...run, runId: turn.runId }, text, isTaken ? 'codex_result_already_running' : 'codex_result_error')
    changes.forget(run.runId)
    if (isTaken) parts.lookForTurn(taskId, 'codex_result_already_running')
    else void page.refreshTaskGitInfo(task)
  }

  /** The prompt stays in the conversation, with the reason why it got no answer. */
  function fail(run: PromptRun, text: string, reason: string): void {
    const { taskId, runId } = run
    changes.forget(runId)
    agentStream.cancel(taskId)
    agent.failPrompt({ id: taskId }, bindingOf(taskId), text)
    report(run, 'command_failed', text)
    turns.finishTaskTurn(taskId, runId, 'failed', { reason, error: text })
    messageSync.scheduleTaskMessageSyncById(taskId)
  }

  const report = (run: PromptRun, status: RemoteCommandUpdate['status'], error?: string) =>
    parts.remoteCommands.queueRemoteCommandReport(run.remoteCommand, status, error)

  return { receive, fail, report }
}

export type TurnResults = ReturnType<typeof createTurnResults>
