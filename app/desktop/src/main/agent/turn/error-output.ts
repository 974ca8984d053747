import { stripVTControlCharacters } from 'node:util'
import { cutText } from '@quillmere/domain/text'
import { redactSecret } from '../../shell/redaction.ts'

/** Maximum length of error output. A failing program may print without end. */
export const maxErrorOutputLength = 4000

/** Returns the error output of an agent's process in a form for logs and users. */
export const readErrorOutput = (output: string): string =>
  cutText(redactSecret(stripVTControlCharacters(output)).trim(), maxErrorOutputLength)
