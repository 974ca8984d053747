import { agentClients } from '../clients/clients.ts'
import type { AgentPrompt, SessionRuntime } from '../session-records.ts'

/** Returns the parts of a prompt for an agent that takes rules as a system prompt, and one text for all others. */
export function joinPrompt(
  { rules, context, text }: Required<AgentPrompt>,
  { provider, heading }: Pick<SessionRuntime, 'provider'> & { heading: string },
): AgentPrompt {
  if (agentClients[provider].hasSystemPrompt) return { rules, context, text }
  const words = [...(context ? [context] : []), '', heading, ...(text ? [text] : [])]
  return { text: [rules, ...words].join('\n') }
}
