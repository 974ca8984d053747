import {
  type AgentProgressEvent,
  type AgentTurnRuntimeState,
  allAgentRunsTerminal,
} from '@quillmere/domain/agent-turn'

/** Batches the progress messages and states of a turn. They arrive in bursts, and each message to the page takes time
 * from the agent. After a pause they are sent at once; those that follow are sent together, `pauseMs` later. A state
 * replaces the ones before it, so only the newest is sent. The last state of a turn is sent at once. */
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
