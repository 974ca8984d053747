import type { LocalProviderId } from '@quillmere/domain/agent-clients'
import type { AgentExecutionProvider } from '@quillmere/domain/selection'
import type { AgentClient, LocalAgentClient } from './agent-client.ts'
import { claudeCode } from './claude-code.ts'
import { customCodex, gatewayCodex, localCodex } from './codex.ts'

export const localClients: Record<LocalProviderId, LocalAgentClient> = {
  'local-codex': localCodex,
  'local-claude-code': claudeCode,
}

/** All agents, by the provider to which a model choice is resolved. */
export const agentClients: Record<AgentExecutionProvider, AgentClient> = {
  ...localClients,
  custom: customCodex,
  quillmere: gatewayCodex,
}

/** Returns the agent's name as users know it. Codex is the default until the provider is known, because it serves all
 * providers except Claude Code. */
export const clientLabel = (provider: AgentExecutionProvider = 'quillmere'): string =>
  agentClients[provider].label
