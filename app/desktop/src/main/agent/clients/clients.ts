import type { LocalProviderId } from '@quillmere/domain/agent-clients'
import type { AgentExecutionProvider } from '@quillmere/domain/selection'
import type { AgentClient, LocalAgentClient } from './agent-client.ts'
import { claudeCode } from './claude-code.ts'
import { customCodex, gatewayCodex, localCodex } from './codex.ts'

export const localClients: Record<LocalProviderId, LocalAgentClient> = {
  'local-codex': localCodex,
  'local-claude-code': claudeCode,
}

/** By the kind of session that a choice of model comes to. */
export const agentClients: Record<AgentExecutionProvider, AgentClient> = {
  ...localClients,
  custom: customCodex,
  quillmere: gatewayCodex,
}

/** Codex until the choice is known: it serves all others. */
export const clientLabel = (provider: AgentExecutionProvider = 'quillmere'): string =>
  agentClients[provider].label
