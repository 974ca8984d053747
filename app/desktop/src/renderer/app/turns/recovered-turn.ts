import type { AgentTurnResult, AgentTurnStatus } from '@quillmere/domain/agent-turn'
import type { TaskTurnState } from './records.ts'

const RECOVERED_CODEX_TURN_RUN_ID_PREFIX = 'recovered-codex-turn:'

/** The page found the turn running; it did not start it, or has given it up. */
export const isRecoveredTaskTurn = (turn: TaskTurnState | undefined): turn is TaskTurnState =>
  turn?.runId.startsWith(RECOVERED_CODEX_TURN_RUN_ID_PREFIX) === true

export const recoveredRunId = ({ turnId, threadId }: Pick<AgentTurnStatus, 'turnId' | 'threadId'>): string =>
  RECOVERED_CODEX_TURN_RUN_ID_PREFIX + (turnId || threadId || Date.now().toString(36))

/** The recovered turn that a result belongs to, if it is this one. */
export function matchingRecoveredTaskTurnRunId(
  turn: TaskTurnState | undefined,
  { threadId, turnId }: Pick<AgentTurnResult, 'threadId' | 'turnId'>,
): string | undefined {
  if (!isRecoveredTaskTurn(turn) || !threadId || turn.threadId !== threadId) return
  // An agent may have named its turn only after the page found it.
  const known = [turnId, threadId].filter(Boolean).map((id) => RECOVERED_CODEX_TURN_RUN_ID_PREFIX + id)
  return known.includes(turn.runId) ? turn.runId : undefined
}
