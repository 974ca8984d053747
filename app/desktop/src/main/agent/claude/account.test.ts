import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { buildLocalClaudeCodeEnv } from '../runtime/environment.ts'
import { assertClaudeCodeReady } from '../runtime/ready.ts'
import type { SessionRuntime } from '../session-records.ts'
import { hasSubscription } from './account.ts'

const home = useThrowAwayHome()
const oauthAccount = { accountUuid: '1' }
const key = 'sk-ant-a-key-that-ends-in-these-words'
const end = key.slice(-20)

test.each<[string, object | undefined, paysWith: 'key' | 'account' | 'nobody yet']>([
  ['nothing is known', undefined, 'key'],
  ['there is no account', {}, 'key'],
  ['the key was refused', { customApiKeyResponses: { rejected: [end] } }, 'account'],
  [
    'it was refused beside an account',
    { oauthAccount, customApiKeyResponses: { rejected: [end] } },
    'account',
  ],
  ['it was taken', { oauthAccount, customApiKeyResponses: { approved: [end] } }, 'key'],
  ['only another was taken', { oauthAccount, customApiKeyResponses: { approved: ['x'] } }, 'nobody yet'],
  ['nobody was asked', { oauthAccount }, 'nobody yet'],
])('who pays when %s', (_, state, payer) => {
  vi.stubEnv('ANTHROPIC_API_KEY', key)
  vi.stubEnv('CLAUDE_CONFIG_DIR', '')
  if (state) writeFileSync(join(home.path, '.claude.json'), JSON.stringify(state))
  const isReady = () => assertClaudeCodeReady({ claudeBinary: process.execPath } as SessionRuntime)
  if (payer === 'nobody yet') expect(isReady).toThrow('Start `claude` once in a terminal')
  else {
    expect(isReady).not.toThrow()
    expect(buildLocalClaudeCodeEnv('/bin/claude').ANTHROPIC_API_KEY).toBe(payer === 'key' ? key : undefined)
  }
})

test('an account that pays for each use has no subscription', () => {
  const has = (billingType?: string) => {
    const state = { oauthAccount: { ...oauthAccount, billingType } }
    writeFileSync(join(home.path, '.claude.json'), JSON.stringify(state))
    return hasSubscription({ HOME: home.path })
  }
  expect([has('stripe_subscription'), has('prepaid'), has()]).toEqual([true, false, false])
})
