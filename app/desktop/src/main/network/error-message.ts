import { STATUS_CODES } from 'node:http'
import { cutText } from '@quillmere/domain/text'

/** Returns the error message in a response. If the response is an HTML page, returns only the HTTP status. */
export function extractErrorMessage(responseText: string, status: number): string {
  const words = sentenceIn(responseText.trim())
  if (words && !/^\s*</.test(words)) return cutText(words, 2000)
  return status
    ? `${status} ${STATUS_CODES[status] ?? ''}`.trim()
    : 'The model service has answered with a web page.'
}

function sentenceIn(responseText: string): string {
  if (!/^[[{]/.test(responseText)) return responseText
  try {
    return findSentence(JSON.parse(responseText)) ?? responseText
  } catch {
    return responseText
  }
}

/** Finds the error message in a parsed response. Services use different field names for it. Some return a list, and
 * some return only a code. */
function findSentence(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (typeof value !== 'object' || value === null) return undefined
  const fields = value as Record<string, unknown>
  // A validation error: some services return a list with one such entry for each invalid field. `loc` is the path of
  // the field.
  if (Array.isArray(fields.loc) && typeof fields.msg === 'string')
    return `${fields.loc.join('.')}: ${fields.msg}`
  for (const name of ['error', 'message', 'detail', 'msg', '0', 'code']) {
    const found = findSentence(fields[name])
    if (found) return found
  }
  return undefined
}
