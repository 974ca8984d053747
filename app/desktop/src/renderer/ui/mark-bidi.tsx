import type { JSX } from 'solid-js'
import { BIDI_CONTROLS, codeOf, escapeBidi } from '../lib/escape-bidi.ts'
import { t } from '../text/t.ts'
import './mark-bidi.css'

/** Maximum number of marks. Texts with more are shown as plain text: each mark is an element, and a file can contain a
 * quarter of a million. */
const MAX_MARKS = 1000

/** Shows control characters that change the text direction as small marks without any effect. For code, commands,
 * paths, and names of branches and people. Copying gives the stored text, and Arabic and Hebrew words read as usual. */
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
