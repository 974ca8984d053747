/** Fields of a message from outside. The functions below return an empty value or undefined if a field is missing or
 * has the wrong type. */
export type Fields = Record<string, unknown>

export const asRecord = (value: unknown): Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : {}

/** Returns the fields of a JSON object, or none if the text can't be read or isn't an object. */
export function readFields(read: () => string): Fields {
  try {
    return asRecord(JSON.parse(read()))
  } catch {
    return {}
  }
}

export const asString = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/** Returns the first value that is a non-empty string. */
export const firstString = (...values: unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === 'string' && value !== '')

export const asArray = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
