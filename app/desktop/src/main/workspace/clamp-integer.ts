/** Truncates a number and clamps it to the limits. Returns the fallback for a missing or non-finite number. */
export const clampInteger = (
  value: number | undefined,
  fallback: number,
  least: number,
  most: number,
): number =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(most, Math.max(least, Math.trunc(value)))
    : fallback
