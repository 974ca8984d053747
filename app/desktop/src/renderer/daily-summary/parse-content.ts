/** Report fields found in a model's response. All of them may be missing. */
export interface GeneratedSummaryContent {
  headline?: string
  body?: string
  completed?: string[]
  risks?: string[]
  next?: string[]
}

/** Parses the model's response. If it contains no JSON object, the whole text becomes the report's body. */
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

/** Extracts the JSON object: models often wrap it in a code block or add text around it. */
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

/** Returns the complete fields of a JSON object that was cut off or has a syntax error. */
function readBrokenObject(answer: string): Record<string, unknown> | undefined {
  if (!/\{\s*("|$)/.test(answer)) return undefined
  // Replace line breaks, which models also put inside strings.
  const fields = answer.replace(/\s/g, ' ').matchAll(WHOLE_FIELD)
  return Object.fromEntries([...fields].map(([, name, value]) => [parseJson(name!), parseJson(value!)]))
}

/** Returns `undefined` for invalid JSON and for empty values. */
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
