/** Freezes a shared value and everything in it, so that code that tries to change it throws. A SolidJS store that gets
 * a frozen value works on a copy. */
export function deepFreeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value
  Object.freeze(value)
  for (const part of Object.values(value)) deepFreeze(part)
  return value
}
