import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asArray, asRecord, type Fields, readFields } from '../turn/fields.ts'

/** Returns the folder with the user's settings and conversations of Claude Code. */
export const claudeHome = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): string =>
  CLAUDE_CONFIG_DIR || join(HOME, '.claude')

/** Returns the state that Claude Code has saved: the account, the user's decisions and the user's tool servers. */
export const readClaudeState = ({ CLAUDE_CONFIG_DIR, HOME = '' }: NodeJS.ProcessEnv): Fields =>
  readFields(() => readFileSync(join(CLAUDE_CONFIG_DIR || HOME, '.claude.json'), 'utf8'))

/** Returns what pays for Claude Code, or "unknown" if the user has to decide first. In a terminal, Claude Code asks
 * once whether to use an API key from the environment, and saves the decision under the last characters of the key.
 * Without a terminal it uses any key, even if the user already pays for an account. */
export function billingSource(env: NodeJS.ProcessEnv): 'key' | 'account' | 'unknown' {
  const key = env.ANTHROPIC_API_KEY?.slice(-20)
  if (!key) return 'account'
  const { oauthAccount, customApiKeyResponses } = readClaudeState(env)
  const { approved, rejected } = asRecord(customApiKeyResponses)
  if (asArray(rejected).includes(key)) return 'account'
  return oauthAccount && !asArray(approved).includes(key) ? 'unknown' : 'key'
}
