import { redactSecrets } from '@quillmere/domain/secrets'

/** Minimum length of a secret. Replacing shorter ones would blank out ordinary words. */
const minSecretLength = 8
const replacements = new Map<string, string>()

/** Removes the secret from all later log entries and from all later output of agents. */
export function rememberRedactionSecret(secret: string | undefined): void {
  if (secret && secret.length >= minSecretLength) replacements.set(secret, '[redacted]')
}

/** Replaces `text` by `shown` in all later log entries and agent output. Used for texts that mean nothing to the user,
 * such as an internal address of the application. */
export const replaceInOutput = (text: string, shown: string): void => void replacements.set(text, shown)

/** Returns the text without secrets. Applied to everything that is logged, and to agent output that is sent to the page
 * or used in an error message. */
export function redactSecret(text: string): string {
  let result = text
  for (const [hidden, shown] of replacements) result = result.replaceAll(hidden, () => shown)
  return redactSecrets(result)
}

export const redactedMessage = (error: unknown, fallback: string): string =>
  redactSecret(error instanceof Error ? error.message || fallback : fallback)
