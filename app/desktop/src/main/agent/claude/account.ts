import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asArray, asRecord, type Fields, readFields } from '../turn/fields.ts'

/** Where Claude Code keeps its user's settings and conversations. */
export const claudeHome = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): string =>
  CLAUDE_CONFIG_DIR || join(HOME, '.claude')

/** What it has been told in a terminal: the account, the answers of its user and their tool servers. */
export const readClaudeState = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): Fields =>
  readFields(() => readFileSync(join(CLAUDE_CONFIG_DIR || HOME, '.claude.json'), 'utf8'))

/** In a terminal Claude Code asks once whether to use a key that it finds in the environment, and keeps the answer under the
 * key's end. Without a terminal it takes each, also beside an account that is paid already. */
export function billingSource(env: NodeJS.ProcessEnv): 'key' | 'account' | 'unknown' {
  const key = env.ANTHROPIC_API_KEY?.slice(-20)
  if (!key) return 'account'
  const { oauthAccount, customApiKeyResponses } = readClaudeState(env)
  const { approved, rejected } = asRecord(customApiKeyResponses)
  if (asArray(rejected).includes(key)) return 'account'
  return oauthAccount && !asArray(approved).includes(key) ? 'unknown' : 'key'
}
