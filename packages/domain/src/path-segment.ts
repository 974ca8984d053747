interface SegmentRule {
  /** For what is empty, and for "." and "..", which name another folder. */
  fallback: string
  /** What may stand in the segment beside letters, digits, ".", "_" and "-". */
  others?: string
  /** Stands for each run of other characters. */
  join?: string
  /** Takes `join` off both ends. */
  trim?: boolean
  max?: number
}

/** Turns an id or a name from outside into one folder name. */
export function pathSegment(
  value: unknown,
  { fallback, others = '', join = '_', trim = false, max = 160 }: SegmentRule,
): string {
  const text = typeof value === 'string' ? value.trim() : ''
  const joined = text.replace(new RegExp(`[^A-Za-z0-9._${others}-]+`, 'g'), join)
  const segment = (trim ? joined.replace(new RegExp(`^${join}+|${join}+$`, 'g'), '') : joined).slice(0, max)
  return ['', '.', '..'].includes(segment) ? fallback : segment
}
