import type { AgentTurnPhase, AgentTurnRuntimeState, AgentTurnScope } from '@quillmere/domain/agent-turn'
import { onCleanup, untrack } from 'solid-js'
import { getBridge } from '../lib/bridge.ts'
import { createTaskMap } from '../lib/task-map.ts'

/** Phases in which a turn is active. In `sending_message`, the main process does not know of the turn yet. */
type ActiveTurnPhase =
  | 'sending_message'
  | Extract<
      AgentTurnPhase,
      'starting_runtime' | 'waiting_response' | 'streaming_response' | 'stopping' | 'stalled'
    >
const activeTurnPhases: ReadonlySet<string> = new Set<ActiveTurnPhase>([
  'sending_message',
  'starting_runtime',
  'waiting_response',
  'streaming_response',
  'stopping',
  'stalled',
])

type Maybe<T> = T | null | undefined
export const isAgentTurnActive = (state: Maybe<AgentTurnRuntimeState>): boolean =>
  !!state && activeTurnPhases.has(state.phase)
const isAgentTurnTerminal = (state: Maybe<AgentTurnRuntimeState>): boolean =>
  !!state && !activeTurnPhases.has(state.phase)

const agentTurnScopeKey = ({ kind, entityId }: AgentTurnScope): string => `${kind}:${entityId}`

const TERMINAL_STATE_HIDE_DELAY_MS = 1800

/**
 * Stores the latest state of each turn that the main process reports. The state of a finished turn is removed after a
 * moment.
 */
export function createAgentTurnRuntimeController() {
  const states = createTaskMap<AgentTurnRuntimeState>()
  const clearTimers = new Map<string, ReturnType<typeof setTimeout>>()

  const stateForScope = (scope: AgentTurnScope) => states.get(agentTurnScopeKey(scope))
  const stateFor = (kind: AgentTurnScope['kind'], entityId: string) =>
    entityId ? stateForScope({ kind, entityId }) : undefined

  function applyEvent(event: AgentTurnRuntimeState): void {
    const key = agentTurnScopeKey(event.scope)
    stopClearing(key)
    states.update(key, (current) => (current && isLate(current, event) ? current : event))
    if (isAgentTurnTerminal(untrack(() => states.get(key))))
      clearTimers.set(
        key,
        setTimeout(() => clearState(key), TERMINAL_STATE_HIDE_DELAY_MS),
      )
  }

  function stopClearing(key: string): void {
    clearTimeout(clearTimers.get(key))
    clearTimers.delete(key)
  }
  function clearState(key: string): void {
    stopClearing(key)
    states.delete(key)
  }

  const unsubscribe = getBridge()?.agent?.onAgentTurnRuntimeEvent(applyEvent)
  onCleanup(() => {
    unsubscribe?.()
    for (const key of [...clearTimers.keys()]) stopClearing(key)
  })

  return {
    stateFor,
    stateForScope,
    applyEvent,
    clearScope: (scope: AgentTurnScope) => clearState(agentTurnScopeKey(scope)),
  }
}
export type AgentTurnRuntimeController = ReturnType<typeof createAgentTurnRuntimeController>

function isLate(current: AgentTurnRuntimeState, event: AgentTurnRuntimeState): boolean {
  if (current.runId === event.runId) return current.sequence >= event.sequence
  if (current.startedAt !== event.startedAt) return current.startedAt > event.startedAt
  return current.updatedAt >= event.updatedAt
}
