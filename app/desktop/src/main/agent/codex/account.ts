import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, asString, readFields } from '../turn/fields.ts'

/** Returns a hash of the account or API key with which Codex is logged in, according to the login file in `home`. The
 * hash stays the same when Codex refreshes its token. */
export function codexAccount(home: string): string | undefined {
  const login = readFields(() => readFileSync(join(home, 'auth.json'), 'utf8'))
  const { account_id, id_token } = asRecord(login.tokens)
  // Include the user's ID (`sub`), because all members of a team have the same account ID.
  const { sub } = readFields(() =>
    Buffer.from((asString(id_token) ?? '').split('.')[1] ?? '', 'base64url').toString(),
  )
  const account = [login.OPENAI_API_KEY, account_id, sub]
  return account.some(Boolean)
    ? createHash('sha256').update(JSON.stringify(account)).digest('hex')
    : undefined
}
