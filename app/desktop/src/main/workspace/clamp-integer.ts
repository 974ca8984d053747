/** The whole part of a number, held between two limits; the fallback for what is no finite number. */
export const clampInteger = (
  value: number | undefined,
  fallback: number,
  least: number,
  most: number,
): number =>
  typeof value === 'number' && Number.isFinite(value)
    ? Math.min(most, Math.max(least, Math.trunc(value)))
    : fallback
