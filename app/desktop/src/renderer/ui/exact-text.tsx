import type { JSX } from 'solid-js'
import { codeOf, exactLabel, TURNING } from '../lib/exact-label.ts'
import { t } from '../text/t.ts'
import './exact-text.css'

/** Beyond this they are drawn as plain text: each mark is a box, and a file can hold a quarter of a million. */
const MOST_MARKS = 1000

/** For code, commands, paths, and names of branches and people: characters that turn the direction of text stand there
 * as small marks and turn nothing. What is copied is the stored text, and Arabic and Hebrew words read as ever. */
export const exactText = (text: string | undefined): JSX.Element =>
  text && TURNING.test(text) ? exactPieces(text) : text

export function exactPieces(text: string): (string | HTMLElement)[] {
  const pieces = text.split(TURNING)
  if (pieces.length > 2 * MOST_MARKS) return [exactLabel(text)]
  return pieces.map((piece, index) => (index % 2 ? turningMark(piece) : piece))
}

const turningMark = (character: string) =>
  (
    <span class="turning-mark" data-code={codeOf(character)} title={t('turnsDirection')}>
      {character}
    </span>
  ) as HTMLElement
