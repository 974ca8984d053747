import { redactSecrets } from '@quillmere/domain/secrets'
import { cutText } from '@quillmere/domain/text'
import { safeLogSummary } from '../../shell/log.ts'

/** Shorter texts would blank out ordinary words. */
const shortestSecret = 8
const replacements = new Map<string, string>()

/** From now on the text is taken out of everything that agents report. */
export function rememberRedactionSecret(secret: string | undefined): void {
  if (secret && secret.length >= shortestSecret) replacements.set(secret, '[redacted]')
}

/** For a text that tells the user nothing, such as an address inside of this application. */
export const showInstead = (text: string, shown: string): void => void replacements.set(text, shown)

/** Every text passes here on its way to the page, a log or an error. */
export function redactSecret(text: string): string {
  let result = text
  for (const [hidden, shown] of replacements) result = result.replaceAll(hidden, () => shown)
  return redactSecrets(result)
}

export const redactedMessage = (error: unknown, fallback: string): string =>
  redactSecret(error instanceof Error ? error.message || fallback : fallback)

/** Redacted first and cut afterwards: half a secret is no longer found. */
export const redactedSummary = (value: unknown, maxLength: number): string =>
  cutText(redactSecret(safeLogSummary(value, Number.MAX_SAFE_INTEGER)), maxLength)

/** What an agent sent, short enough for a progress line. */
export const summarizeUnknown = (value: unknown): string => (value ? redactedSummary(value, 500) : '')
