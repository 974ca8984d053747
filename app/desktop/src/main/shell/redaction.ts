import { redactSecrets } from '@quillmere/domain/secrets'

/** Shorter texts would blank out ordinary words. */
const minSecretLength = 8
const replacements = new Map<string, string>()

/** From now on the text is taken out of every log line and of everything that agents report. */
export function rememberRedactionSecret(secret: string | undefined): void {
  if (secret && secret.length >= minSecretLength) replacements.set(secret, '[redacted]')
}

/** For a text that tells the user nothing, such as an address inside of this application. */
export const showInstead = (text: string, shown: string): void => void replacements.set(text, shown)

/** Every text passes here on its way to a log, and those of agents also on their way to the page or an error. */
export function redactSecret(text: string): string {
  let result = text
  for (const [hidden, shown] of replacements) result = result.replaceAll(hidden, () => shown)
  return redactSecrets(result)
}

export const redactedMessage = (error: unknown, fallback: string): string =>
  redactSecret(error instanceof Error ? error.message || fallback : fallback)
