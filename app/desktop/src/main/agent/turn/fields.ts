/** Fields of a message from another program, which may be missing or have any type. The functions in this file read
 * them without throwing: they return an empty value or undefined instead. */
export type Fields = Record<string, unknown>

export const asRecord = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {}

/** Parses the text that `read` returns as a JSON object. Returns an empty object if `read` throws or the text isn't a
 * JSON object. */
export function readFields(read: () => string): Fields {
  try {
    return asRecord(JSON.parse(read()))
  } catch {
    return {}
  }
}

export const asString = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

export const firstString = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === 'string' && value !== '')

export const asArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
