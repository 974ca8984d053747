/** Reads members of messages from outside: whatever is missing or of another kind reads as nothing. */
export type Fields = Record<string, unknown>

export const asRecord = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {}

/** Parses the members of a JSON object. Returns none if the text cannot be read, or is something else. */
export function readFields(read: () => string): Fields {
  try {
    return asRecord(JSON.parse(read()))
  } catch {
    return {}
  }
}

export const asString = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/** The first value that is a non-empty text. */
export const firstString = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === 'string' && value !== '')

export const asArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
