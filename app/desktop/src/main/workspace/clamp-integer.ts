/** Returns a number as an integer between `least` and `most`. If the number is missing or not finite, returns
 * `fallback`. */
export const clampInteger = (
  value: number | undefined,
  fallback: number,
  least: number,
  most: number,
): number =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(most, Math.max(least, Math.trunc(value)))
    : fallback
