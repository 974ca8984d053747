import type { LocalProviderId } from '@quillmere/domain/agent-clients'
import type { AgentExecutionProvider } from '@quillmere/domain/selection'
import type { AgentClient, LocalAgentClient } from './agent-client.ts'
import { claudeCode } from './claude-code.ts'
import { customCodex, gatewayCodex, localCodex } from './codex.ts'

export const localClients: Record<LocalProviderId, LocalAgentClient> = {
  'local-codex': localCodex,
  'local-claude-code': claudeCode,
}

/** The agent program that runs the models of each provider. Codex runs those of custom providers and of Quillmere's
 * gateway. */
export const agentClients: Record<AgentExecutionProvider, AgentClient> = {
  ...localClients,
  custom: customCodex,
  quillmere: gatewayCodex,
}

/** Returns the agent's name as users know it. If the provider isn't known yet, this is "Codex", which runs all models
 * except those of Claude Code. */
export const clientLabel = (provider: AgentExecutionProvider = 'quillmere'): string =>
  agentClients[provider].label
