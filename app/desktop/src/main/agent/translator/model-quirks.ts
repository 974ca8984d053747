/** Remembers what is special about the models of custom providers. Services don't say in advance what they accept, so
 * this is learned from their responses. */
import { json } from 'node:stream/consumers'
import { send } from '../../network/send.ts'
import { logMainEvent } from '../../shell/log.ts'
import type { SessionRuntime } from '../session-records.ts'
import { settlesWithin } from '../turn/settles-within.ts'

export interface ModelQuirks {
  /** Maximum number of tokens in a conversation with the model. */
  contextWindow?: number
  /** Names of the fields that the service rejects in a request or in its messages. */
  refusedFields?: string[]
  rejectsImages?: boolean
  /** True if the service requires the field for reasoning in all earlier tool calls. If there was no reasoning, an
   * empty text is sent. */
  wantsThoughts?: boolean
  /** True if the service rejects a user message directly after a tool result. A message of the assistant is then
   * inserted. */
  wantsWordsAfterTools?: boolean
  /** True if the service rejects two messages of the same role in a row. They are then merged. */
  wantsTurns?: boolean
}

/** What is known about each model, by base URL and model name. Not saved on disk, because users update and replace
 * their model servers. */
const known = new Map<string, ModelQuirks>()
const keyOf = (baseUrl: string, model: string) => `${baseUrl} ${model}`

export const quirksOf = (baseUrl: string, model: string): ModelQuirks =>
  known.get(keyOf(baseUrl, model)) ?? {}

export function rememberQuirks(baseUrl: string, model: string, quirks: ModelQuirks): void {
  const all = { ...quirksOf(baseUrl, model), ...quirks }
  known.set(keyOf(baseUrl, model), all)
  logMainEvent('info', 'codex.bridge', 'model_service_learned', { model, ...all })
}

/** Minimum context window (in tokens) with which Codex can work. Its own instructions are nearly this long, so
 * shortening the conversation wouldn't help. */
export const minContextWindow = 14_000

/** Returns the context window of a custom model: the maximum number of tokens in a conversation. Returns undefined if
 * it is unknown or too small for Codex. */
export function contextWindowOf({
  customBaseUrl = '',
  model,
}: Pick<SessionRuntime, 'customBaseUrl' | 'model'>): number | undefined {
  const { contextWindow = 0 } = quirksOf(customBaseUrl, model)
  return contextWindow < minContextWindow ? undefined : contextWindow
}

/** Models whose context window was already requested. */
const requested = new Set<string>()
/** Maximum time for which the start of a turn waits for the list of models. */
const patienceMs = 2000
/** Names that services have for the context window in their lists of models. */
const lengthNames = [
  'context_length',
  'max_model_len',
  'context_window',
  'max_context_length',
  'max_input_tokens',
]

/** Reads the model's context window from the service's list of models, once for each model while the application runs.
 * Many services don't report it there. Then it is learned when the service first rejects a conversation as too
 * long. */
export async function askContextWindow(baseUrl: string, model: string, apiKey: string): Promise<void> {
  const key = keyOf(baseUrl, model)
  if (requested.has(key)) return
  requested.add(key)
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
    // Ignore errors, because many services have no list of models. If the service can't be reached at all, the user
    // learns that from the prompt's own error.
  }
}
