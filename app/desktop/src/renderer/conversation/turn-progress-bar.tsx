import type { AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import { createMemo } from 'solid-js'
import { buildAgentTurnProgressViewModel } from './turn-display.ts'

export function AgentTurnProgressBar(props: { state: AgentTurnRuntimeState }) {
  const turn = createMemo(() => buildAgentTurnProgressViewModel(props.state))
  return (
    <div class={`turn-progress mode-${turn().mode}`} role="status">
      {turn().mode} {turn().activities.at(-1)?.message}
    </div>
  )
}
