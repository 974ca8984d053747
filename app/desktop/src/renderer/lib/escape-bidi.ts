/** Invisible control characters that change the order in which the following text is displayed. */
export const BIDI_CONTROLS = /([\u202a-\u202e\u2066-\u2069])/

export const codeOf = (character: string): string =>
  `U+${character.codePointAt(0)!.toString(16).toUpperCase()}`

/** Replaces the invisible control characters with their codes, such as "[U+202E]". For tooltips and labels, which can
 * contain only text. */
export const escapeBidi = (text: string): string =>
  text
    .split(BIDI_CONTROLS)
    .map((piece, index) => (index % 2 ? `[${codeOf(piece)}]` : piece))
    .join('')
