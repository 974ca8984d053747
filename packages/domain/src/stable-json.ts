export type JsonValue = null | string | number | boolean | JsonValue[] | JsonRecord
export interface JsonRecord {
  [key: string]: JsonValue
}

/** Returns the same string for equal values, whatever the order of their keys. */
export function stableJson(value: JsonValue): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const fields = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableJson(value[key]!)}`)
  return `{${fields.join(',')}}`
}
