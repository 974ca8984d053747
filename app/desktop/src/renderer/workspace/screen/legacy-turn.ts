import {
  type AgentRunStatus,
  type AgentTurnPhase,
  type AgentTurnRuntimeState,
  createAgentTurnRuntimeState,
} from '@quillmere/domain/agent-turn'
import type { CodexProgressState } from '../../conversation/progress-lines.ts'

const statuses: Record<CodexProgressState['status'], { phase: AgentTurnPhase; root: AgentRunStatus }> = {
  starting: { phase: 'starting_runtime', root: 'starting' },
  working: { phase: 'streaming_response', root: 'running' },
  success: { phase: 'completed', root: 'completed' },
  error: { phase: 'failed', root: 'failed' },
}

/**
 * Creates the state that the progress bar shows, from the latest progress line of the agent. Used until the agent has
 * sent a more detailed state.
 */
export function legacyTaskAgentTurnState(
  taskId: string,
  progress: CodexProgressState,
): AgentTurnRuntimeState {
  const { startedAt, updatedAt, threadId, text } = progress
  const { phase, root } = statuses[progress.status]
  const state = createAgentTurnRuntimeState({
    scope: { kind: 'task', entityId: taskId },
    runId: `legacy-task:${taskId}:${startedAt}`,
    rootThreadId: threadId || `task:${taskId}:main`,
    startedAt,
    phase,
    rootStatus: root,
    latestActivity: text,
  })
  return { ...state, updatedAt }
}
