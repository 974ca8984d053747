import { stripVTControlCharacters } from 'node:util'
import { cutText } from '@quillmere/domain/text'
import { redactSecret } from '../../shell/redaction.ts'

/** A program that goes wrong may print without end. */
export const maxErrorOutputLength = 4000

/** What an agent's process has written beside its protocol, as logs and users read it. */
export const readErrorOutput = (output: string): string =>
  cutText(redactSecret(stripVTControlCharacters(output)).trim(), maxErrorOutputLength)
