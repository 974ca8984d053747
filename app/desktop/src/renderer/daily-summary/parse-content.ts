/** What a model's answer holds of a report. Whatever it left out is missing here. */
export interface GeneratedSummaryContent {
  headline?: string
  body?: string
  completed?: string[]
  risks?: string[]
  next?: string[]
}

/** An answer without an object in it is the report's body. */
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

/** Models like to wrap what they were asked for. */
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

/** Of an object that was cut off, or written with a slip, the fields that are whole. */
function readBrokenObject(answer: string): Record<string, unknown> | undefined {
  if (!/\{\s*("|$)/.test(answer)) return undefined
  // Models also break lines within a text.
  const fields = answer.replace(/\s/g, ' ').matchAll(WHOLE_FIELD)
  return Object.fromEntries([...fields].map(([, name, value]) => [parseJson(name!), parseJson(value!)]))
}

/** Nothing for values that hold nothing. */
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
