import { followSignIn } from '../../cloud/account.ts'
import { getBridge } from '../../lib/bridge.ts'
import { logRendererEvent, messageOf } from '../../lib/log.ts'
import type { Page } from '../page.ts'
import type { MessageSync } from './message-sync.ts'
import type { TaskTurnState } from './records.ts'
import type { RequestQueue } from './request-queue.ts'
import type { TaskTurns } from './turn-state.ts'
import { turnControlRequest } from './turn-status.ts'

const STOPPED_SHOWN_MS = 1200
const ERROR_SHOWN_MS = 3000

interface Parts {
  turns: TaskTurns
  messageSync: MessageSync
  queue: Pick<RequestQueue, 'hasQueuedRequests' | 'drainLatestQueuedRequest' | 'drainNextQueuedRequest'>
  /** The turn that could not be stopped may still run. */
  lookForTurn: (taskId: string, reason: string) => void
}

/** Ends turns on the user's word. The conversation is closed at once; the turn ends when the agent is at rest. */
export function createTurnStop(page: Page, parts: Parts) {
  const { agent, codexProgress } = page
  const { turns } = parts
  /** Tasks with prompts that waited when their turn was stopped: of those only the latest is still sent. */
  const stopDrainLatestQueuedTaskIds = new Set<string>()

  async function stopActivePrompt(): Promise<void> {
    const taskId = page.activeTaskId()
    if (!taskId) return
    const turn = turns.turnOf(taskId)
    const request = turnControlRequest(page, taskId)
    const threadId = page.workspaceBindings.bindingForTask(taskId)?.codexThreadId
    const { worktreePath } = request ?? {}
    logRendererEvent('warn', 'agent.renderer', 'codex_cancel_requested', { taskId, worktreePath, threadId })
    codexProgress.update(taskId, 'info', 'Stopping current Codex turn...', threadId)
    closePrompt(taskId)
    if (parts.queue.hasQueuedRequests(taskId)) stopDrainLatestQueuedTaskIds.add(taskId)
    if (turn) turns.setTaskTurnPhase(taskId, turn.runId, 'stopping', { reason: 'stop_requested', threadId })
    parts.messageSync.scheduleTaskMessageSyncById(taskId)

    const stillSignedIn = followSignIn()
    const answer = await cancel(request)
    // Its result may have come first.
    if (!stillSignedIn() || (turn && turns.turnOf(taskId)?.runId !== turn.runId)) return
    if (!answer.ok) {
      stopDrainLatestQueuedTaskIds.delete(taskId)
      codexProgress.update(taskId, 'error', answer.error, threadId, true)
      codexProgress.scheduleClear(taskId, ERROR_SHOWN_MS)
      if (turn) {
        const why = { reason: 'stop_failed', error: answer.error }
        turns.finishTaskTurn(taskId, turn.runId, 'failed', why)
      }
      parts.lookForTurn(taskId, 'stop_failed')
    } else if (answer.pending) {
      codexProgress.update(taskId, 'info', 'Stop requested. Waiting for Codex turn id.', threadId)
    } else {
      const text = answer.stopped ? 'Current Codex turn stopped.' : 'No active Codex turn to stop.'
      end(taskId, turn, text)
    }
  }

  /** What was streamed so far is the answer. */
  function closePrompt(taskId: string): void {
    page.agentStream.flush(taskId)
    agent.stopPrompt({ id: taskId }, turns.taskTurnDurationMs(taskId))
  }

  function end(taskId: string, turn: TaskTurnState | undefined, text: string): void {
    codexProgress.update(taskId, 'success', text, turn?.threadId)
    codexProgress.scheduleClear(taskId, STOPPED_SHOWN_MS)
    if (turn) turns.finishTaskTurn(taskId, turn.runId, 'cancelled', { reason: 'stop_completed' })
    if (stopDrainLatestQueuedTaskIds.delete(taskId)) void parts.queue.drainLatestQueuedRequest(taskId)
    else void parts.queue.drainNextQueuedRequest(taskId)
  }

  async function cancel(request: ReturnType<typeof turnControlRequest>) {
    const failed = (error: string) => ({ ok: false, error }) as const
    const bridge = getBridge()?.agent
    if (!request || !bridge)
      return failed('Codex interrupt is available only after workspace setup in the desktop runtime.')
    try {
      const { ok, stopped, pending, error } = await bridge.cancelCodexTurn(request)
      return ok ? ({ ok, stopped, pending } as const) : failed(error || 'Codex turn interrupt failed.')
    } catch (error) {
      return failed(messageOf(error) || 'Codex turn interrupt failed.')
    }
  }

  return {
    stopActivePrompt,
    /** For a turn in phase "stopping" whose end the page has heard of. */
    endStoppedTurn: (turn: TaskTurnState) => end(turn.taskId, turn, 'Current Codex turn stopped.'),
    /** For signing out, while the user is still known. Nobody waits for the agents. */
    forceStopActiveTurnsForLogout(reason: string): void {
      stopDrainLatestQueuedTaskIds.clear()
      for (const { taskId, runId } of Object.values(page.taskRecords.taskTurnRuntimeByTask.all())) {
        closePrompt(taskId)
        turns.finishTaskTurn(taskId, runId, 'failed', { reason })
        const request = turnControlRequest(page, taskId)
        const stopping = request && getBridge()?.agent.cancelCodexTurn(request)
        stopping?.catch((error) => {
          const details = { taskId, reason, message: messageOf(error) }
          logRendererEvent('warn', 'agent.renderer', 'logout_cancel_turn_failed', details)
        })
      }
    },
  }
}
