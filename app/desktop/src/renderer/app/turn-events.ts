import type { AgentProgressEvent, AssistantDelta } from '@quillmere/domain/agent-turn'
import { onCleanup, onMount } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { logRendererEvent } from '../lib/log.ts'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { shouldRecoverTaskTurnFromCodexProgress } from '../workspace/recover-turn.ts'
import type { Page } from './page.ts'

/** What running turns set in motion, beside what the conversation shows of them. */
interface TurnFollowers {
  noteTaskTurnActivity: (taskId: string, details: { reason: string; threadId?: string }) => void
  recoverCodexTurnRuntime: (
    taskId: string,
    found: { threadId?: string; lastActivityReason?: string },
    reason: string,
  ) => void
  followProgress: (event: AgentProgressEvent) => void
  handleTaskRuntimeRecovery: () => void
}

/** Takes in what the main process tells of running turns, also of those that the page did not start. */
export function listenToTurns(page: Page, turns: TurnFollowers): void {
  const { codexProgress, agentStream, workspaceBindings, agent, taskRecords } = page

  function onProgress(event: AgentProgressEvent): void {
    const { taskId, level, message, threadId, terminal } = event
    recordRendererPerfCounter('codex_progress.received')
    if (level === 'error')
      logRendererEvent('error', 'agent.renderer', 'codex_progress_received', {
        taskId,
        level,
        message,
        terminal,
        threadId,
      })
    codexProgress.scheduleUpdate(taskId, level, message, threadId, terminal)
    const isKnown = taskRecords.taskTurnRuntimeByTask.get(taskId)
    if (!isKnown && shouldRecoverTaskTurnFromCodexProgress(level, message))
      turns.recoverCodexTurnRuntime(
        taskId,
        { threadId, lastActivityReason: message },
        'codex_progress_recovered',
      )
    turns.noteTaskTurnActivity(taskId, { reason: 'codex_progress', threadId })
    turns.followProgress(event)
    if (threadId) bindThread(taskId, threadId)
  }

  function bindThread(taskId: string, threadId: string): void {
    const binding = workspaceBindings.bindingForTask(taskId)
    if (!binding || binding.codexThreadId === threadId) return
    const connected = {
      ...binding,
      codexThreadId: threadId,
      codexStatus: 'connected' as const,
      updatedAt: new Date().toISOString(),
    }
    workspaceBindings.setBinding(connected)
    agent.attachCodexThread(taskId, connected, threadId)
  }

  function onDelta({ taskId, delta }: AssistantDelta): void {
    recordRendererPerfCounter('assistant_delta.received')
    recordRendererPerfCounter('assistant_delta.received_chars', delta.length)
    turns.noteTaskTurnActivity(taskId, { reason: 'assistant_delta' })
    // The conversation was closed with what was there when the user stopped the turn.
    if (taskRecords.taskTurnRuntimeByTask.get(taskId)?.phase === 'stopping') return
    agentStream.scheduleDelta(taskId, delta)
  }

  onMount(() => {
    const bridge = getBridge()?.agent
    const stopProgress = bridge?.onCodexPhase0Progress(onProgress)
    const stopDeltas = bridge?.onCodexAssistantDelta(onDelta)
    const recover = () => {
      if (document.visibilityState === 'visible') turns.handleTaskRuntimeRecovery()
    }
    const listeners = new AbortController()
    window.addEventListener('online', turns.handleTaskRuntimeRecovery, listeners)
    window.addEventListener('focus', turns.handleTaskRuntimeRecovery, listeners)
    document.addEventListener('visibilitychange', recover, listeners)
    onCleanup(() => {
      stopProgress?.()
      stopDeltas?.()
      listeners.abort()
    })
  })
}
