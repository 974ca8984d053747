// Counts how often agents have really received each prompt. Reads this from their requests to the model, each of which
// contains the whole thread.
import type { LoggedCall } from '../../services/cloud/src/controls.ts'
import { promptNumber } from './conversation-faults.ts'
import type { Application } from './conversation-places.ts'

export function followAgents(app: Application) {
  const seen = new WeakSet<LoggedCall>()
  /** How often each prompt was received, by thread and prompt number. */
  const counts = new Map<string, Map<number, number>>()
  /** The newest request to the model for each prompt. */
  const calls = new Map<number, LoggedCall>()

  /** Counts the prompts in new requests. Call this often, because the request log deletes old entries. */
  function read(): void {
    for (const call of app.cloud.requests('POST /model/openai/v1/responses')) {
      if (seen.has(call)) continue
      seen.add(call)
      const { prompt_cache_key: thread, input } = call.body as { prompt_cache_key: string; input: unknown[] }
      const given = input.map(givenPrompt).filter((number) => number !== undefined)
      const ofThread = counts.get(thread) ?? new Map<number, number>()
      counts.set(thread, ofThread)
      for (const number of given) {
        const times = given.filter((other) => other === number).length
        ofThread.set(number, Math.max(times, ofThread.get(number) ?? 0))
      }
      if (given.length) calls.set(given.at(-1)!, call)
    }
  }

  return {
    /** Returns how often agents have received each prompt. */
    runs(): ReadonlyMap<number, number> {
      read()
      const sum = new Map<number, number>()
      for (const ofThread of counts.values())
        for (const [number, times] of ofThread) sum.set(number, (sum.get(number) ?? 0) + times)
      return sum
    },
    callOf(number: number): LoggedCall | undefined {
      read()
      return calls.get(number)
    },
  }
}

function givenPrompt(item: unknown): number | undefined {
  const { role, content } = item as { role?: string; content?: { text?: string }[] }
  if (role !== 'user' || !Array.isArray(content)) return undefined
  const text = content.map(({ text }) => text ?? '').join('\n')
  const [, ...words] = text.split(/^User (?:request|message):[ \t]*\n/m)
  return promptNumber(words.at(-1) ?? '') || undefined
}
