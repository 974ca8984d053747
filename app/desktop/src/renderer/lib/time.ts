/** Whole milliseconds of a duration that comes from outside, nothing where there is none. */
export const normalizeMessageDurationMs = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.round(value) : undefined

/** A day, hour or minute with two digits. */
export const padDatePart = (value: number): string => String(value).padStart(2, '0')
