import { stripVTControlCharacters } from 'node:util'
import { cutText } from '@quillmere/domain/text'
import { redactSecret } from '../../shell/redaction.ts'

/** Maximum number of characters to keep of an agent's error output. A failing program may print without end. */
export const maxErrorOutputLength = 4000

/** Returns the error output of an agent's process without secrets and terminal colours, so that it can be logged and
 * shown. */
export const readErrorOutput = (output: string): string =>
  cutText(redactSecret(stripVTControlCharacters(output)).trim(), maxErrorOutputLength)
