export const redactedValue = '[REDACTED]'

const secretValuePatterns = [
  /\bsk-[A-Za-z0-9_-]{12,}\b/g,
  /\bBearer\s+[A-Za-z0-9._~+/=-]{12,}\b/gi,
  /\bAKIA[A-Z0-9]{16}\b/g,
]

/** Takes the user part out of http and https URLs and the password out of all others: there the user is part of
 * the address ("ssh://git@host"). Quotes and brackets end an address; the forms that one may hold end it only before
 * what follows a closed quote or bracket. */
export function withoutUrlCredentials(text: string): string {
  return text.replace(
    /:\/\/((?:[^\s/?#"`<>[\]{}'()]|['()](?![\s,;:.'")\]}]|$))*)@/g,
    (_, credentials: string, start: number) => {
      const user = /https?$/i.test(text.slice(Math.max(0, start - 5), start)) ? '' : credentials.split(':')[0]
      return user ? `://${user}@` : '://'
    },
  )
}

/** Removes what looks like a key, a bearer token or a URL's credentials. Redact first, cut afterwards: half a key
 * no longer looks like one. */
export function redactSecrets(text: string): string {
  return secretValuePatterns.reduce(
    (result, pattern) => result.replace(pattern, redactedValue),
    withoutUrlCredentials(text),
  )
}
