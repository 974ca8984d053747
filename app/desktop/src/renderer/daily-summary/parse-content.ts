/** The texts of a summary that the model has written. If the response is incomplete, some are missing. */
export interface GeneratedSummaryContent {
  headline?: string
  body?: string
  completed?: string[]
  risks?: string[]
  next?: string[]
}

/** Reads the texts from the model's response, which should be a JSON object. If it contains none, the whole response
 * becomes the main text. */
export function parseGeneratedContent(answer: string): GeneratedSummaryContent {
  const fields = parseJson<Record<string, unknown>>(extractJsonObject(answer)) ?? readBrokenObject(answer)
  if (!fields) return { body: answer.trim() }
  return {
    headline: readString(fields.headline),
    body: readString(fields.body),
    completed: readStringList(fields.completed),
    risks: readStringList(fields.risks),
    next: readStringList(fields.next),
  }
}

/** Returns the part of the response that is a JSON object. Many models put it into a code block or write something
 * before and after it. */
function extractJsonObject(answer: string): string {
  const text = answer
    .trim()
    .replace(/^```(json)?/i, '')
    .replace(/```$/, '')
    .trim()
  const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')]
  return start >= 0 && end > start ? text.slice(start, end + 1) : text
}

const TEXT = String.raw`"(?:[^"\\]|\\.)*"`
const WHOLE_FIELD = new RegExp(String.raw`(${TEXT})\s*:\s*(${TEXT}|\[[\s,]*(?:${TEXT}[\s,]*)*\])`, 'gs')

/** Reads a JSON object that ends too early or has a syntax error. Returns those of its fields that are complete. */
function readBrokenObject(answer: string): Record<string, unknown> | undefined {
  if (!/\{\s*("|$)/.test(answer)) return undefined
  // Replace all line breaks by spaces. Models also write them inside strings, where JSON does not allow them.
  const fields = answer.replace(/\s/g, ' ').matchAll(WHOLE_FIELD)
  return Object.fromEntries([...fields].map(([, name, value]) => [parseJson(name!), parseJson(value!)]))
}

/** Returns the parsed value. Returns `undefined` if the text is not valid JSON, or if the value is empty. */
function parseJson<Value>(text: string): Value | undefined {
  try {
    return JSON.parse(text) || undefined
  } catch {
    return undefined
  }
}

const readString = (value: unknown) => (typeof value === 'string' ? value.trim() : undefined)
const readStringList = (value: unknown) =>
  Array.isArray(value) ? value.flatMap((entry) => readString(entry) || []) : undefined
