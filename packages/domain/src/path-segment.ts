interface SegmentRule {
  /** Matches one character that may stand in the segment, for example `[A-Za-z0-9._=-]`. */
  allowed: RegExp
  /** Stands for each run of other characters. */
  join: string
  max: number
  /** Characters taken off both ends after joining, for example "-". */
  trimEnds?: string
  fallback: string
}

/** Turns an id or a name from outside into one folder name. "." and ".." would name another folder, so they
 * count as empty. */
export function pathSegment(value: unknown, rule: SegmentRule): string {
  const text = typeof value === 'string' ? value.trim() : ''
  let segment = ''
  let gap = false
  for (const character of text) {
    if (rule.allowed.test(character)) {
      segment += character
      gap = false
    } else if (!gap) {
      segment += rule.join
      gap = true
    }
  }
  if (rule.trimEnds) segment = trimCharacters(segment, rule.trimEnds)
  segment = segment.slice(0, rule.max)
  return segment === '' || segment === '.' || segment === '..' ? rule.fallback : segment
}

function trimCharacters(text: string, characters: string): string {
  let start = 0
  let end = text.length
  while (start < end && characters.includes(text[start]!)) start++
  while (end > start && characters.includes(text[end - 1]!)) end--
  return text.slice(start, end)
}
