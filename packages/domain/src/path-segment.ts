interface SegmentRule {
  /** Result for an empty value, and for "." and "..", which would name another folder. */
  fallback: string
  /** Characters that are allowed besides letters, digits, ".", "_" and "-". */
  others?: string
  /** Text that replaces each run of characters that are not allowed. */
  join?: string
  /** True to remove `join` from both ends of the result. */
  trim?: boolean
  max?: number
}

/** Turns an id or a name from outside into a single, safe folder name. */
export function pathSegment(
  value: unknown,
  { fallback, others = '', join = '_', trim = false, max = 160 }: SegmentRule,
): string {
  const text = typeof value === 'string' ? value.trim() : ''
  const joined = text.replace(new RegExp(`[^A-Za-z0-9._${others}-]+`, 'g'), join)
  const segment = (trim ? joined.replace(new RegExp(`^${join}+|${join}+$`, 'g'), '') : joined).slice(0, max)
  return ['', '.', '..'].includes(segment) ? fallback : segment
}
