/** Checks a value from outside, such as a file, the cloud or another program. Fields that a check doesn't name may hold
 * any value. */
export type Check = (value: unknown) => boolean

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const text = (value: unknown): value is string => typeof value === 'string'
export const finite: Check = (value) => Number.isFinite(value)
export const positive: Check = (value) => finite(value) && (value as number) > 0
/** Checks for one of the given words. Takes a list of words, or an object that has them as keys. */
export const oneOf = (words: readonly string[] | object): Check => {
  const known = new Set<unknown>(Array.isArray(words) ? words : Object.keys(words))
  return (value) => known.has(value)
}
/** Accepts a missing value, but not null. */
export const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value)
export const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check)
export const record = (fields: Record<string, Check>): Check => {
  const checks = Object.entries(fields)
  return (value) => isRecord(value) && checks.every(([name, check]) => check(value[name]))
}
