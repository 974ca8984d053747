/** Checks of what comes from outside: files, the cloud, other programs. Fields that a check does not name may hold
 * anything. */
export type Check = (value: unknown) => boolean

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const text = (value: unknown): value is string => typeof value === 'string'
export const finite: Check = (value) => Number.isFinite(value)
export const positive: Check = (value) => finite(value) && (value as number) > 0
/** Takes a list of words, or the table that has them as its keys. */
export const oneOf = (words: readonly string[] | object): Check => {
  const known = new Set<unknown>(Array.isArray(words) ? words : Object.keys(words))
  return (value) => known.has(value)
}
/** May be missing, but not null. */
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
