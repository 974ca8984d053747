import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asArray, asRecord, type Fields, readFields } from '../turn/fields.ts'

/** Returns the folder in which Claude Code keeps the user's settings and conversations. */
export const claudeHome = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): string =>
  CLAUDE_CONFIG_DIR || join(HOME, '.claude')

/** Returns the content of Claude Code's state file: the account, the user's decisions and the user's tool servers. */
export const readClaudeState = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): Fields =>
  readFields(() => readFileSync(join(CLAUDE_CONFIG_DIR || HOME, '.claude.json'), 'utf8'))

/** Returns what the use of Claude Code is charged to: an API key or the user's account. Returns "unknown" if the
 * environment has a key, but the user also has an account and hasn't decided yet. In a terminal, Claude Code asks once
 * whether to use the key, and saves the decision with the last characters of the key. When we start it, it doesn't ask
 * and would always use the key, even if the user already pays for the account. */
export function billingSource(env: NodeJS.ProcessEnv): 'key' | 'account' | 'unknown' {
  const key = env.ANTHROPIC_API_KEY?.slice(-20)
  if (!key) return 'account'
  const { oauthAccount, customApiKeyResponses } = readClaudeState(env)
  const { approved, rejected } = asRecord(customApiKeyResponses)
  if (asArray(rejected).includes(key)) return 'account'
  return oauthAccount && !asArray(approved).includes(key) ? 'unknown' : 'key'
}
