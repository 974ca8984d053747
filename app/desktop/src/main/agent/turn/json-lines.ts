import type { Readable } from 'node:stream'

/** Reads a text stream in which every line is a JSON object. Other lines are passed to `onUnreadable`. */
export function readJsonLines(
  stream: Readable,
  onObject: (value: object) => void,
  onUnreadable: (line: string) => void,
): void {
  readLines(stream, (line) => {
    const value = parseJsonObject(line)
    if (value) onObject(value)
    else onUnreadable(line)
  })
}

function parseJsonObject(line: string): object | null {
  try {
    const value: unknown = JSON.parse(line)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

/** Splits a text stream into lines. Node's `readline` can't be used: it also splits at the character U+2028, which
 * JSON strings may contain. */
function readLines(stream: Readable, onLine: (line: string) => void): void {
  let rest = ''
  stream.on('data', (chunk: string) => {
    let from = 0
    for (let end = chunk.indexOf('\n'); end >= 0; end = chunk.indexOf('\n', from)) {
      const line = rest + chunk.slice(from, end)
      rest = ''
      from = end + 1
      if (line.trim()) onLine(line)
    }
    rest += chunk.slice(from)
  })
}
