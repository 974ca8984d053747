export const redactedValue = '[REDACTED]'

const secretValuePatterns = [
  /\bsk-[A-Za-z0-9_-]{12,}\b/g,
  /\bBearer\s+[A-Za-z0-9._~+/=-]{12,}\b/gi,
  /\bAKIA[A-Z0-9]{16}\b/g,
]

/** Removes credentials from URLs. For http and https, removes the whole user part. For all other URLs, removes only the
 * password, because the user is part of the address ("ssh://git@host"). A quote or bracket ends a URL. Apostrophes and
 * parentheses may be part of a URL, so they end it only before a blank, punctuation or the end of the text. */
export function withoutUrlCredentials(text: string): string {
  return text.replace(
    /:\/\/((?:[^\s/?#"`<>[\]{}'()]|['()](?![\s,;:.'")\]}]|$))*)@/g,
    (_, credentials: string, start: number) => {
      const user = /https?$/i.test(text.slice(Math.max(0, start - 5), start)) ? '' : credentials.split(':')[0]
      return user ? `://${user}@` : '://'
    },
  )
}

/** Removes everything that looks like an API key, a bearer token or the credentials of a URL. Redact before cutting a
 * text: half a key no longer looks like one. */
export function redactSecrets(text: string): string {
  return secretValuePatterns.reduce(
    (result, pattern) => result.replace(pattern, redactedValue),
    withoutUrlCredentials(text),
  )
}
