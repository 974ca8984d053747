/** What the services of custom providers have taught us about their models. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { send } from '../../network/send.ts'
import { quillmereRuntimePath } from '../../shell/home.ts'
import { logMainEvent } from '../../shell/log.ts'
import { writeFileSafely } from '../../shell/write-file.ts'
import type { SessionRuntime } from '../types.ts'

export interface Lessons {
  /** How many tokens the model can read. */
  contextWindow?: number
  /** Fields of a request or its messages that are refused. */
  refusedFields?: string[]
  takesNoPictures?: boolean
  /** Refuses a tool call that comes back without thoughts, were they empty. */
  wantsThoughts?: boolean
  /** Refuses a question right after a tool's answer. */
  wantsWordsAfterTools?: boolean
  /** Services change: what is older than a month is learned anew. */
  since?: number
}

const longestMs = 30 * 24 * 60 * 60 * 1000
const file = () => join(quillmereRuntimePath(), 'model-services.json')
let known: Record<string, Lessons> | undefined
const keyOf = (baseUrl: string, model: string) => `${baseUrl} ${model}`

export function lessonsOf(baseUrl: string, model: string): Lessons {
  try {
    known ??= JSON.parse(readFileSync(file(), 'utf8')) as Record<string, Lessons>
  } catch {
    known = {}
  }
  const lessons = known[keyOf(baseUrl, model)]
  return lessons?.since && Date.now() - lessons.since < longestMs ? lessons : {}
}

export function remember(baseUrl: string, model: string, lessons: Lessons): void {
  const all = { since: Date.now(), ...lessonsOf(baseUrl, model), ...lessons }
  known = { ...known, [keyOf(baseUrl, model)]: all }
  logMainEvent('info', 'codex.bridge', 'model_service_learned', { model, ...all })
  writeFileSafely(file(), `${JSON.stringify(known)}\n`, { mode: 0o600 }).catch(() => {})
}

/** How many tokens the model of a custom provider can read, as far as that is known. */
export const contextWindowOf = ({
  customBaseUrl,
  model,
}: Pick<SessionRuntime, 'customBaseUrl' | 'model'>): number | undefined =>
  customBaseUrl ? lessonsOf(customBaseUrl, model).contextWindow : undefined

const asked = new Set<string>()
const patienceMs = 2000
/** Where the services that tell it keep the length. */
const lengthNames = [
  'context_length',
  'max_model_len',
  'context_window',
  'max_context_length',
  'max_input_tokens',
]

/** Some services tell the length in their list of models. Others have to refuse a conversation first. Asked once in each
 * run of the application, and waited for only where nothing is known yet. */
export async function askContextWindow(baseUrl: string, model: string, apiKey: string): Promise<void> {
  const key = keyOf(baseUrl, model)
  if (asked.has(key)) return
  asked.add(key)
  const asking = readModelList(baseUrl, model, apiKey)
  if (!lessonsOf(baseUrl, model).contextWindow) await asking
}

async function readModelList(baseUrl: string, model: string, apiKey: string): Promise<void> {
  try {
    const signal = AbortSignal.timeout(patienceMs)
    const answer = await send(`${baseUrl}/models`, { headers: { authorization: `Bearer ${apiKey}` }, signal })
    const { data } = (await json(answer)) as { data: Record<string, unknown>[] }
    const found = data.find(({ id }) => id === model) ?? {}
    const contextWindow = lengthNames.map((name) => Number(found[name])).find((length) => length > 0)
    if (contextWindow) remember(baseUrl, model, { contextWindow })
  } catch {
    // The list is a courtesy; whether the service can be reached shows with the prompt.
  }
}
