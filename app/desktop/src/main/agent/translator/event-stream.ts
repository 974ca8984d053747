import type { IncomingMessage } from 'node:http'
import type { ResponsesEvent } from './answer.ts'

export const eventText = (event: ResponsesEvent): string => `data: ${JSON.stringify(event)}\n\n`

/** Yields the data of each event in a stream of server-sent events. Skips comments and other fields. A line that isn't
 * part of such a stream is returned unchanged: it may be an error message of the service. */
export async function* dataOf(response: IncomingMessage): AsyncGenerator<string> {
  for await (const lines of linesOf(response))
    for (const line of lines.split('\n')) {
      const data = line.startsWith('data:') ? line.slice(5) : line.replace(/^(?::|event:|id:|retry:).*/, '')
      if (data.trim()) yield data.trim()
    }
}

/** Yields the response as text, in pieces that each consist of one or more whole lines. */
async function* linesOf(response: IncomingMessage): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const bytes of response) {
    const text = decoder.decode(bytes, { stream: true })
    const end = text.lastIndexOf('\n') + 1
    if (end > 0) yield rest + text.slice(0, end)
    rest = end > 0 ? text.slice(end) : rest + text
  }
  if (rest) yield rest
}
