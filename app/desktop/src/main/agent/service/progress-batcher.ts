import {
  type AgentProgressEvent,
  type AgentTurnRuntimeState,
  allAgentRunsTerminal,
} from '@quillmere/domain/agent-turn'

/** Lines and states of a turn come in bursts, and each that crosses to the page takes time from the agent. So they are
 * told at once after a quiet moment, else together at its end. A state tells all that those before it did: only the
 * newest crosses, and the last one at once. */
export function createProgressBatcher(options: {
  pauseMs: number
  sendLine: (line: AgentProgressEvent) => void
  sendState: (state: AgentTurnRuntimeState) => void
}) {
  let lines: AgentProgressEvent[] = []
  let state: AgentTurnRuntimeState | undefined
  let pause: NodeJS.Timeout | undefined

  function flush(): void {
    clearTimeout(pause)
    pause = state && setTimeout(flush, options.pauseMs)
    const [toldLines, toldState] = [lines, state]
    lines = []
    state = undefined
    for (const line of toldLines) options.sendLine(line)
    if (toldState) options.sendState(toldState)
  }

  return {
    flush,
    addLine(line: AgentProgressEvent): void {
      lines.push(line)
      if (!pause) flush()
    },
    addState(next: AgentTurnRuntimeState): void {
      state = next
      if (!pause || allAgentRunsTerminal(next)) flush()
    },
  }
}
