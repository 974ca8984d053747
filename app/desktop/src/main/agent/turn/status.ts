import type { AgentTurnRuntimeState, AgentTurnStatus } from '@quillmere/domain/agent-turn'
import type { AgentSessionInput } from '../types.ts'
import type { TurnClock } from './clock.ts'

interface RunningTurn {
  readonly turnId: string | undefined
  readonly clock: TurnClock
  snapshot(): AgentTurnRuntimeState
}

/** What a session answers about itself. */
export function describeTurnStatus(
  { cwd, runtime }: AgentSessionInput,
  threadId: string | undefined,
  turn: RunningTurn | undefined,
  lastTerminalRuntime: AgentTurnRuntimeState | undefined,
): AgentTurnStatus {
  return {
    ok: true,
    running: turn !== undefined,
    threadId,
    turnId: turn?.turnId,
    ...(turn && {
      startedAt: new Date(turn.clock.startedAt).toISOString(),
      lastActivityAt: new Date(turn.clock.lastActivityAt).toISOString(),
      lastActivityReason: turn.clock.lastActivityReason,
    }),
    cwd,
    model: runtime.model,
    provider: runtime.provider,
    ...(turn ? { runtime: turn.snapshot() } : { lastTerminalRuntime }),
  }
}
