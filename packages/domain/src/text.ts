/** The first `max` code units of a text, one fewer where the cut would halve a character: half a pair is
 * no valid text, and strict JSON readers refuse it. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text
  const last = text.charCodeAt(max - 1)
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? max - 1 : max)
}

/** The text with every half character replaced, so that strict JSON readers take it. */
export const wellFormed = (text: string): string => text.replace(/\p{Surrogate}/gu, '\ufffd')

/** Names at most three paths. */
export function formatPathList(paths: string[]): string {
  const more = paths.length - 3
  return paths.slice(0, 3).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
