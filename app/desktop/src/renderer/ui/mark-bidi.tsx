import type { JSX } from 'solid-js'
import { BIDI_CONTROLS, codeOf, escapeBidi } from '../lib/escape-bidi.ts'
import { t } from '../text/t.ts'
import './mark-bidi.css'

/** Maximum number of marked control characters in one text. A file can contain a quarter of a million, and each mark
 * is an element. If a text has more, their codes are shown as plain text. */
const MAX_MARKS = 1000

/** Shows the invisible control characters that change the text direction, and disables their effect. Otherwise they
 * could make code or a command look like something else. For code, commands, paths, and names of branches and people.
 * Copied text contains the original characters, and Arabic and Hebrew words are displayed as usual. */
export const markBidi = (text: string | undefined): JSX.Element =>
  text && BIDI_CONTROLS.test(text) ? bidiPieces(text) : text

export function bidiPieces(text: string): (string | HTMLElement)[] {
  const pieces = text.split(BIDI_CONTROLS)
  if (pieces.length > 2 * MAX_MARKS) return [escapeBidi(text)]
  return pieces.map((piece, index) => (index % 2 ? bidiMark(piece) : piece))
}

const bidiMark = (character: string) =>
  (
    <span class="turning-mark" data-code={codeOf(character)} title={t('turnsDirection')}>
      {character}
    </span>
  ) as HTMLElement
