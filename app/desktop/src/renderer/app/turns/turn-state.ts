import type { AgentTurnOutcome } from '@quillmere/domain/agent-turn'
import { logRendererEvent } from '../../lib/log.ts'
import type { Page } from '../page.ts'
import type { TaskTurnPhase } from './records.ts'
import { isRecoveredTaskTurn } from './recovered-turn.ts'

interface Change {
  reason?: string
  threadId?: string
  /** When the turn began, if that was before the page knew of it. */
  startedAt?: number
}

/** What the page believes of the turn in each task. Every change names its run, so that a late word of an older
 * run never touches the next one. */
export function createTaskTurns({ taskRecords }: Pick<Page, 'taskRecords'>) {
  const turns = taskRecords.taskTurnRuntimeByTask
  const turnOf = (taskId: string) => turns.get(taskId)

  function setTaskTurnPhase(
    taskId: string,
    runId: string,
    phase: TaskTurnPhase,
    { reason = phase, threadId, startedAt = Date.now() }: Change = {},
  ): void {
    const before = turnOf(taskId)
    if (before && before.runId !== runId) return
    const known = threadId || before?.threadId
    turns.set(taskId, { taskId, runId, startedAt, ...before, phase, threadId: known })
    const details = { taskId, runId, phase, previousPhase: before?.phase, reason, threadId: known }
    logRendererEvent('debug', 'agent.renderer', 'turn_state_phase_changed', details)
  }

  /** Whether what the agent sends belongs to the task's turn. It does not while the turn is being stopped, nor
   * before the agent has been asked: then it comes from an earlier turn. */
  function noteTaskTurnActivity(taskId: string, { reason, threadId }: Change): boolean {
    const turn = turnOf(taskId)
    if (!turn || turn.phase === 'stopping' || turn.phase === 'sending_message') {
      const ignoredReason = turn?.phase ?? 'missing_active_turn'
      const details = { taskId, reason, ignoredReason, threadId }
      logRendererEvent('debug', 'agent.renderer', 'runtime_event_ignored_without_active_turn', details)
      return false
    }
    // A turn that was found running counts as stalled until it shows that it is not.
    const isFirstSign =
      turn.phase !== 'streaming_response' && (turn.phase !== 'stalled' || isRecoveredTaskTurn(turn))
    if (isFirstSign) setTaskTurnPhase(taskId, turn.runId, 'streaming_response', { reason, threadId })
    return true
  }

  function finishTaskTurn(
    taskId: string,
    runId: string,
    outcome: AgentTurnOutcome,
    { reason, error }: { reason: string; error?: string },
  ): void {
    if (turnOf(taskId)?.runId === runId) turns.delete(taskId)
    const details = { taskId, runId, phase: outcome, reason, error }
    const level = outcome === 'failed' ? 'warn' : 'debug'
    logRendererEvent(level, 'agent.renderer', 'turn_state_cleared', details)
  }

  return {
    turnOf,
    setTaskTurnPhase,
    noteTaskTurnActivity,
    finishTaskTurn,
    markAnswered(taskId: string, runId: string): void {
      turns.update(taskId, (turn) => (turn?.runId === runId ? { ...turn, answered: true } : turn))
    },
    /** How long the turn has taken so far; nothing without one. */
    taskTurnDurationMs(taskId: string): number | undefined {
      const turn = turnOf(taskId)
      return turn && Math.max(1, Date.now() - turn.startedAt)
    },
  }
}

export type TaskTurns = ReturnType<typeof createTaskTurns>
