/** Recognises logins in variables and in the settings of tools. */
import { redactSecrets } from '@quillmere/domain/secrets'
import { quillmereUserHomePath } from '../../shell/home.ts'

export const loginNames =
  /auth(?!or)|token|passw|secret|credential|username|(^|\W)(email|otp|client-cert|certfile|key(file)?)\W*$/i

export const holdsLogin = (text: string): boolean =>
  redactSecrets(text) !== text || loginValues.some((pattern) => pattern.test(text))

const loginValues = [
  // Name and password in a URL, such as ann:word@proxy.
  /[^\s:/"']+:[^\s@/"']+@/,
  // Some services put a token into the URL's path or query.
  /https?:\/\/\S*\/(?=\w*[a-z])(?=\w*\d)\w{16,}\b/i,
  /[?&]\w*(token|key|secret)\w*=/i,
  // In npm's settings `cert` is a client certificate, which is half a login. Other tools use the name for the
  // certificate of the company's own authority.
  /^cert\s*=\s*"?-----BEGIN/,
]

/** Splits settings into entries, each with a name and a value. A line that starts with whitespace continues the
 * value. */
export const entriesOf = (text: string): string[] =>
  text
    .split(/\n(?=\S)/)
    .map((entry) => entry.trimEnd())
    .filter(Boolean)

const isLogin = (entry: string): boolean => loginNames.test(entry.split('=')[0]!) || holdsLogin(entry)

export function withoutLogins(text: string): string {
  const kept = entriesOf(text).filter((entry) => !isLogin(entry))
  return kept
    .map((entry) => `${entry.replace(/(?<==\s*)(~|\$\{HOME\})(?=[\\/])/, quillmereUserHomePath)}\n`)
    .join('')
}
