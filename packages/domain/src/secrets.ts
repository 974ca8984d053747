export const redactedValue = '[REDACTED]'

const secretValuePatterns = [
  /\bsk-[A-Za-z0-9_-]{12,}\b/g,
  /\bBearer\s+[A-Za-z0-9._~+/=-]{12,}\b/gi,
  /\bAKIA[A-Z0-9]{16}\b/g,
]

/** Removes credentials from URLs: the whole user part for http and https, only the password for all others, where the
 * user is part of the address ("ssh://git@host"). Quotes and brackets end a URL. Those that a URL may contain end it
 * only if the next character shows that the quote or bracket was a closing one. */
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
