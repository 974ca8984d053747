/** Returns the first `max` code units of a text, or one fewer if the cut would split a surrogate pair. Half a pair is
 * no valid text, and strict JSON parsers reject it. */
export function cutText(text: string, max: number): string {
  if (text.length <= max) return text
  const last = text.charCodeAt(max - 1)
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? max - 1 : max)
}

/** Replaces every unpaired surrogate, so that strict JSON parsers accept the text. */
export const wellFormed = (text: string): string => text.replace(/\p{Surrogate}/gu, '\ufffd')

export function formatPathList(paths: string[]): string {
  const more = paths.length - 3
  return paths.slice(0, 3).join(', ') + (more > 0 ? ` and ${more} more` : '')
}
