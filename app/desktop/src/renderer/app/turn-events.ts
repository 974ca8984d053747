import type { AgentProgressEvent, AssistantDelta } from '@quillmere/domain/agent-turn'
import { onCleanup, onMount } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { logRendererEvent } from '../lib/log.ts'
import { recordRendererPerfCounter } from '../lib/performance.ts'
import { shouldRecoverTaskTurnFromCodexProgress } from '../workspace/recover-turn.ts'
import type { Page } from './page.ts'
import type { TaskRefresh } from './selection/task-refresh.ts'
import type { PromptRoad } from './turns/prompt-road.ts'

type Followers = Pick<
  PromptRoad,
  'noteTaskTurnActivity' | 'syncCodexTurnStatus' | 'keepAgentThread' | 'handleTaskRuntimeRecovery'
> &
  Pick<TaskRefresh, 'followProgress'>

/** Takes in what the main process tells of running turns. What comes from a turn that was stopped, or from one that
 * nobody here has begun, is not shown as news of the present one. */
export function listenToTurns(page: Page, followers: Followers): void {
  const { codexProgress, agentStream, taskRecords } = page
  const lookedFor = new Set<string>()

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
    if (followers.noteTaskTurnActivity(taskId, { reason: 'codex_progress', threadId })) {
      codexProgress.scheduleUpdate(taskId, level, message, threadId, terminal)
      followers.keepAgentThread(taskId, threadId)
    } else if (shouldRecoverTaskTurnFromCodexProgress(level, message)) void lookForTurn(taskId)
    followers.followProgress(event)
  }

  /** A line alone proves nothing: it may be the last one of a turn that has just ended. */
  async function lookForTurn(taskId: string): Promise<void> {
    if (lookedFor.has(taskId) || taskRecords.taskTurnRuntimeByTask.get(taskId)) return
    lookedFor.add(taskId)
    await followers.syncCodexTurnStatus(taskId, 'codex_progress_recovered')
    lookedFor.delete(taskId)
  }

  function onDelta({ taskId, delta }: AssistantDelta): void {
    recordRendererPerfCounter('assistant_delta.received')
    recordRendererPerfCounter('assistant_delta.received_chars', delta.length)
    if (followers.noteTaskTurnActivity(taskId, { reason: 'assistant_delta' }))
      agentStream.scheduleDelta(taskId, delta)
  }

  onMount(() => {
    const bridge = getBridge()?.agent
    const stopProgress = bridge?.onCodexPhase0Progress(onProgress)
    const stopDeltas = bridge?.onCodexAssistantDelta(onDelta)
    const recover = () => {
      if (document.visibilityState === 'visible') followers.handleTaskRuntimeRecovery()
    }
    const listeners = new AbortController()
    window.addEventListener('online', followers.handleTaskRuntimeRecovery, listeners)
    window.addEventListener('focus', followers.handleTaskRuntimeRecovery, listeners)
    document.addEventListener('visibilitychange', recover, listeners)
    onCleanup(() => {
      stopProgress?.()
      stopDeltas?.()
      listeners.abort()
    })
  })
}
