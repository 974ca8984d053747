import type { AgentProgressEvent } from '@quillmere/domain/agent-turn'

const ended = /Codex turn completed|Codex completed the response|No active Codex turn|Codex turn cancelled/i
const running =
  /^(Codex turn started|Still waiting for Codex|Codex has not reported progress|Stop requested|Started |Completed )/

/** Whether a progress line shows that a turn runs which the page does not know of, as after a reload. */
export function shouldRecoverTaskTurnFromCodexProgress(
  level: AgentProgressEvent['level'],
  message: string,
): boolean {
  const text = message.trim()
  return level !== 'success' && !ended.test(text) && running.test(text)
}
