import {
  type AgentProgressEvent,
  type AgentTurnRuntimeState,
  allAgentRunsTerminal,
} from '@quillmere/domain/agent-turn'

/** Combines the progress messages (lines) and states of a turn, so that fewer messages are sent to the page. Lines and
 * states arrive in bursts, and sending each separately would slow down the agent. The first of a burst is sent at
 * once. All others are collected for `pauseMs` and sent together. Of the states, only the newest is sent, because each
 * contains everything. The state that ends the turn is sent at once. */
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
    const [sentLines, sentState] = [lines, state]
    lines = []
    state = undefined
    for (const line of sentLines) options.sendLine(line)
    if (sentState) options.sendState(sentState)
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
