import { agentClients } from '../clients/clients.ts'
import type { AgentPrompt, SessionRuntime } from '../session-records.ts'

/** Returns the prompt in the form that the agent needs. Claude Code takes Quillmere's instructions (`rules`) as a part
 * of its system prompt, so the parts stay separate. For Codex, all parts are joined into one text. */
export function joinPrompt(
  { rules, context, text }: Required<AgentPrompt>,
  { provider, heading }: Pick<SessionRuntime, 'provider'> & { heading: string },
): AgentPrompt {
  if (agentClients[provider].hasSystemPrompt) return { rules, context, text }
  const words = [...(context ? [context] : []), '', heading, ...(text ? [text] : [])]
  return { text: [rules, ...words].join('\n') }
}
