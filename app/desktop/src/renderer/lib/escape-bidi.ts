/** Characters that nobody sees, and after which text is shown in another order than it is stored. */
export const BIDI_CONTROLS = /([\u202a-\u202e\u2066-\u2069])/

export const codeOf = (character: string): string =>
  `U+${character.codePointAt(0)!.toString(16).toUpperCase()}`

/** For tooltips and labels, which hold nothing but text: names such characters in their places. */
export const escapeBidi = (text: string): string =>
  text
    .split(BIDI_CONTROLS)
    .map((piece, index) => (index % 2 ? `[${codeOf(piece)}]` : piece))
    .join('')
