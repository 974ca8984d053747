import type { AgentTurnOutcome, AgentTurnResult, AgentTurnStatus } from '@quillmere/domain/agent-turn'
import { createEffect, on } from 'solid-js'
import { followSignIn } from '../../cloud/account.ts'
import { isAgentTurnActive, isAgentTurnTerminal } from '../../conversation/turn-runtime.ts'
import { logRendererEvent } from '../../lib/log.ts'
import { scheduleRendererTask } from '../../lib/scheduler.ts'
import type { Page } from '../page.ts'
import type { KeepAgentThread } from './agent-thread.ts'
import type { ChangeSummaries } from './change-summary.ts'
import { findTask, type MessageSync } from './message-sync.ts'
import type { TaskTurnState } from './records.ts'
import { isRecoveredTaskTurn, recoveredRunId } from './recovered-turn.ts'
import type { RequestQueue } from './request-queue.ts'
import type { TurnResults } from './turn-results.ts'
import type { TaskTurns } from './turn-state.ts'
import { createStatusQuestion } from './turn-status.ts'

const LOOK_AGAIN_MS = 5000
/** One idle answer may be from the moment before a turn. */
const CONFIRM_IDLE_MS = 750
const QUEUE_CHANGED_MS = 700
/** The result is ready a moment after the end is told. */
const END_HEARD_MS = 100
const ACTIVITY_LENGTH = 96
const ERROR_SHOWN_MS = 3000
const CANCELLED = 'The previous agent request was cancelled.'

interface Parts {
  turns: TaskTurns
  changes: ChangeSummaries
  messageSync: MessageSync
  queue: Pick<RequestQueue, 'hasQueuedRequests' | 'isSending' | 'isUnderway' | 'drainNextQueuedRequest'>
  keepAgentThread: KeepAgentThread
  endStoppedTurn: (turn: TaskTurnState) => void
  receiveResult: TurnResults['receive']
}

/** Keeps what the page believes of running turns true. It finds turns that began before the page was loaded, and
 * ends those whose end did not reach it. */
export function createTurnRecovery(page: Page, parts: Parts) {
  const { agent, agentTurnRuntime, codexProgress } = page
  const { turns, queue } = parts
  const askTurnStatus = createStatusQuestion(page)
  const isRunning = (taskId: string) => page.isTaskTurnRunningForTask(taskId)

  /** Asks the main process, and takes over what it says. */
  async function syncCodexTurnStatus(
    taskId: string,
    reason: string,
  ): Promise<'running' | 'idle' | 'unknown'> {
    const status = await askTurnStatus(taskId, reason)
    if (!status) return 'unknown'
    if (status.running) {
      recoverCodexTurnRuntime(taskId, status, reason)
      return 'running'
    }
    if (status.missedResult) {
      await takeMissedResult(taskId, status.missedResult)
      return 'idle'
    }
    const turn = turns.turnOf(taskId)
    if (!turn) forgetTurn(taskId)
    else if (isRecoveredTaskTurn(turn)) watchTurn(taskId, CONFIRM_IDLE_MS, turn.runId)
    return 'idle'
  }

  /** The turn ended while the page was loaded anew. Its answer goes the usual way. */
  async function takeMissedResult(taskId: string, result: AgentTurnResult): Promise<void> {
    const turn = turns.turnOf(taskId)
    const runId = isRecoveredTaskTurn(turn) ? turn.runId : recoveredRunId(result)
    // First of all: the next prompt has to wait for it.
    if (!turn)
      turns.setTaskTurnPhase(taskId, runId, 'stalled', { reason: 'missed_result', threadId: result.threadId })
    // It may go on with what was kept of the answer.
    await agent.hydrateMessagesForTask(taskId)
    await parts.receiveResult({ taskId, task: findTask(page, taskId), runId }, result)
  }

  /** Of a turn that nobody runs nothing is shown as running. */
  function forgetTurn(taskId: string): void {
    const scope = { kind: 'task', entityId: taskId } as const
    const isStale = isAgentTurnActive(agentTurnRuntime.stateForScope(scope))
    if (isStale) agentTurnRuntime.clearScope(scope)
    codexProgress.clear(taskId)
  }

  function recoverCodexTurnRuntime(taskId: string, status: AgentTurnStatus, reason: string): void {
    agentTurnRuntime.applySnapshot(status.runtime)
    const turn = turns.turnOf(taskId)
    if (turn) {
      if (isRecoveredTaskTurn(turn)) watchTurn(taskId)
      return
    }
    const { threadId, turnId, startedAt, lastActivityAt, lastActivityReason, provider, model, cwd } = status
    const runId = recoveredRunId(status)
    const activity = lastActivityReason ? `:${lastActivityReason.slice(0, ACTIVITY_LENGTH)}` : ''
    turns.setTaskTurnPhase(taskId, runId, 'stalled', {
      reason: reason + activity,
      threadId,
      startedAt: Date.parse(startedAt ?? '') || undefined,
    })
    agent.continuePrompt(taskId, page.workspaceBindings.bindingForTask(taskId))
    const text = 'Codex turn is already running for this task. You can stop it from here.'
    codexProgress.update(taskId, 'info', text, threadId)
    logRendererEvent('warn', 'agent.renderer', 'codex_turn_runtime_recovered', {
      taskId,
      runId,
      reason,
      threadId,
      turnId,
      startedAt,
      lastActivityAt,
      lastActivityReason,
      provider,
      model,
      cwd,
    })
    watchTurn(taskId)
  }

  /** Looks after a while whether the turn still runs, if the page cannot rely on being told. `idleRunId` names the
   * turn that the last look has found idle. */
  function watchTurn(taskId: string, delayMs = LOOK_AGAIN_MS, idleRunId?: string): void {
    const task = () => void lookAtTurn(taskId, idleRunId)
    scheduleRendererTask({ key: `task-turn:reconcile:${taskId}`, delayMs, task })
  }

  const needsWatching = (taskId: string) =>
    isRunning(taskId) && (queue.hasQueuedRequests(taskId) || isRecoveredTaskTurn(turns.turnOf(taskId)))

  async function lookAtTurn(taskId: string, idleRunId: string | undefined): Promise<void> {
    if (!needsWatching(taskId)) return
    const turn = turns.turnOf(taskId)
    // The agent has not been asked yet, or its answer is here.
    if (turn?.phase === 'sending_message' || turn?.answered || queue.isSending(taskId))
      return watchTurn(taskId)
    const status = await askTurnStatus(taskId, 'task_turn_reconcile')
    if (!needsWatching(taskId)) return
    if (status?.running) recoverCodexTurnRuntime(taskId, status, 'task_turn_reconcile')
    const runId = turn?.runId ?? 'unknown'
    if (!status || status.running || turns.turnOf(taskId)?.runId !== turn?.runId) watchTurn(taskId)
    else if (status.missedResult) await takeMissedResult(taskId, status.missedResult)
    else if (idleRunId !== runId) watchTurn(taskId, CONFIRM_IDLE_MS, runId)
    else await endIdleTurn(taskId, turn, status)
  }

  /** Ends a turn whose result will not come any more; what it has streamed is its answer. */
  async function endIdleTurn(
    taskId: string,
    turn: TaskTurnState | undefined,
    status: AgentTurnStatus,
  ): Promise<void> {
    if (turn?.phase === 'stopping') return parts.endStoppedTurn(turn)
    const ended = [status.lastTerminalRuntime, status.runtime].find(isAgentTurnTerminal)
    const outcome = ended?.phase === 'failed' || ended?.phase === 'cancelled' ? ended.phase : 'completed'
    parts.keepAgentThread(taskId, status.threadId)
    page.agentStream.flush(taskId)
    const binding = page.workspaceBindings.bindingForTask(taskId)
    const durationMs = turns.taskTurnDurationMs(taskId)
    const messageId = agent.reconcilePromptAfterRuntimeIdle(taskId, binding, durationMs)
    if (turn) {
      turns.markAnswered(taskId, turn.runId)
      if (messageId && binding)
        await parts.changes.attachGitChangeSummaryToAssistantMessage(taskId, messageId, binding, turn.runId)
      parts.changes.forget(turn.runId)
      if (turns.turnOf(taskId)?.runId !== turn.runId) return
      const reason = 'task_backend_idle'
      turns.finishTaskTurn(taskId, turn.runId, outcome, { reason, error: ended?.error })
    }
    agentTurnRuntime.clearScope({ kind: 'task', entityId: taskId })
    const isWaiting = queue.hasQueuedRequests(taskId)
    tellEnd(taskId, outcome, ended?.error, isWaiting)
    parts.messageSync.scheduleTaskMessageSyncById(taskId)
    void page.refreshTaskGitInfo(findTask(page, taskId))
    const details = { taskId, runId: turn?.runId, outcome, isWaiting }
    logRendererEvent('warn', 'agent.renderer', 'task_stale_turn_cleared', details)
    if (outcome === 'completed') queue.drainNextQueuedRequest(taskId)
  }

  function tellEnd(
    taskId: string,
    outcome: AgentTurnOutcome,
    error: string | undefined,
    isWaiting: boolean,
  ): void {
    if (outcome === 'completed') {
      const text = isWaiting
        ? 'Agent turn completed. Continuing the queued request.'
        : 'Agent turn ended. Input is ready.'
      codexProgress.update(taskId, 'success', text)
      codexProgress.scheduleClear(taskId)
      return
    }
    const kept = isWaiting ? ' The queued request was kept.' : ''
    const text = (outcome === 'failed' ? 'The previous agent request failed.' : CANCELLED) + kept
    agent.appendSystemMessage(taskId, (outcome === 'failed' && error) || text)
    if (outcome === 'failed') codexProgress.update(taskId, 'error', text, undefined, true)
    codexProgress.scheduleClear(taskId, ERROR_SHOWN_MS)
  }

  /** Their answers would wait for somebody to open the tasks, and be gone when the application ends before that. */
  async function lookForInterruptedTurns(): Promise<void> {
    const [taskIds] = await Promise.all([
      agent.loadForCurrentUser(),
      page.workspaceBindings.loadForCurrentUser(),
    ])
    for (const taskId of taskIds) void lookForInterruptedTurn(taskId)
  }

  async function lookForInterruptedTurn(taskId: string): Promise<void> {
    const stillSignedIn = followSignIn()
    if ((await syncCodexTurnStatus(taskId, 'page_loaded')) !== 'idle') return
    await agent.hydrateMessagesForTask(taskId)
    if ((await queue.isUnderway(taskId)) || isRunning(taskId) || !stillSignedIn()) return
    // It ended with the application. Half an answer must not pass for a whole one, which has its duration.
    const last = agent.chatMessagesForTask(taskId).at(-1)
    if (!last || last.role === 'system' || last.durationMs) return
    agent.appendSystemMessage(taskId, CANCELLED)
    parts.messageSync.scheduleTaskMessageSyncById(taskId)
  }
  createEffect(on(page.session.userId, lookForInterruptedTurns))

  // The main process tells the end of every turn, but the result only to the page that began it.
  createEffect(() => {
    for (const turn of Object.values(page.taskRecords.taskTurnRuntimeByTask.all()))
      if (isRecoveredTaskTurn(turn) && isAgentTurnTerminal(agentTurnRuntime.stateFor('task', turn.taskId)))
        watchTurn(turn.taskId, END_HEARD_MS, turn.runId)
  })

  return {
    syncCodexTurnStatus,
    /** Prompts wait for the turn of this task. */
    watchQueue: (taskId: string) => watchTurn(taskId, QUEUE_CHANGED_MS),
    /** After the computer slept, or the window was away: looks at everything at once. */
    handleTaskRuntimeRecovery(): void {
      const { taskTurnRuntimeByTask, queuedRequestsByTask } = page.taskRecords
      const known = { ...taskTurnRuntimeByTask.all(), ...queuedRequestsByTask.all() }
      const taskIds = Object.keys(known).filter(needsWatching)
      for (const taskId of taskIds) watchTurn(taskId, 0)
      if (taskIds.length)
        logRendererEvent('info', 'agent.renderer', 'task_runtime_reconcile_scheduled', {
          count: taskIds.length,
        })
    },
  }
}

export type TurnRecovery = ReturnType<typeof createTurnRecovery>
