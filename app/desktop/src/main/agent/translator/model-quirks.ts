/** Peculiarities of custom providers' models, learned from the responses of their services. */
import { json } from 'node:stream/consumers'
import { send } from '../../network/send.ts'
import { logMainEvent } from '../../shell/log.ts'
import type { SessionRuntime } from '../session-records.ts'
import { settlesWithin } from '../turn/settles-within.ts'

export interface ModelQuirks {
  /** Maximum number of tokens that the model can read. */
  contextWindow?: number
  /** Fields that the service rejects in a request or its messages. */
  refusedFields?: string[]
  rejectsImages?: boolean
  /** True if the service rejects a tool call that is sent back without reasoning, even if there was none. */
  wantsThoughts?: boolean
  /** True if the service rejects a user message directly after a tool result. */
  wantsWordsAfterTools?: boolean
  /** True if the service rejects two user messages in a row. */
  wantsTurns?: boolean
}

/** Kept only while the application runs, because users change their services. */
const known = new Map<string, ModelQuirks>()
const keyOf = (baseUrl: string, model: string) => `${baseUrl} ${model}`

export const quirksOf = (baseUrl: string, model: string): ModelQuirks =>
  known.get(keyOf(baseUrl, model)) ?? {}

export function rememberQuirks(baseUrl: string, model: string, quirks: ModelQuirks): void {
  const all = { ...quirksOf(baseUrl, model), ...quirks }
  known.set(keyOf(baseUrl, model), all)
  logMainEvent('info', 'codex.bridge', 'model_service_learned', { model, ...all })
}

/** Minimum context window with which an agent can work. The agent's own instructions are this long, so compacting the
 * conversation wouldn't help. */
export const minContextWindow = 14_000

/** Returns how many tokens the model of a custom provider can read, if that is known and enough for an agent. */
export function contextWindowOf({
  customBaseUrl = '',
  model,
}: Pick<SessionRuntime, 'customBaseUrl' | 'model'>): number | undefined {
  const { contextWindow = 0 } = quirksOf(customBaseUrl, model)
  return contextWindow < minContextWindow ? undefined : contextWindow
}

const asked = new Set<string>()
const patienceMs = 2000
/** Names of the context window in the model lists of the services that report it. */
const lengthNames = [
  'context_length',
  'max_model_len',
  'context_window',
  'max_context_length',
  'max_input_tokens',
]

/** Reads the context window from the service's list of models. Services that don't report it there must first reject
 * a conversation. Sends only one request for each model while the application runs. */
export async function askContextWindow(baseUrl: string, model: string, apiKey: string): Promise<void> {
  const key = keyOf(baseUrl, model)
  if (asked.has(key)) return
  asked.add(key)
  await settlesWithin(patienceMs, readModelList(baseUrl, model, apiKey))
}

async function readModelList(baseUrl: string, model: string, apiKey: string): Promise<void> {
  try {
    const response = await send(`${baseUrl}/models`, { headers: { authorization: `Bearer ${apiKey}` } })
    const { data } = (await json(response)) as { data: Record<string, unknown>[] }
    const found = data.find(({ id }) => id === model) ?? {}
    const contextWindow = lengthNames.map((name) => Number(found[name])).find((length) => length > 0)
    if (contextWindow) rememberQuirks(baseUrl, model, { contextWindow })
  } catch {
    // The list is optional. If the service can't be reached, the prompt will show that.
  }
}
