import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { codexAccount } from './account.ts'

const home = useThrowAwayHome()

test('another account or key counts as another login, and a refreshed token does not', () => {
  const login = (sub: string, more: object = {}, refresh = 1) => {
    const id_token = `e30.${Buffer.from(JSON.stringify({ sub, iat: refresh })).toString('base64url')}.x`
    const tokens = { account_id: 'team', id_token, access_token: `a${refresh}`, refresh_token: `r${refresh}` }
    const auth = { OPENAI_API_KEY: null, tokens, last_refresh: refresh, ...more }
    writeFileSync(join(home.path, 'auth.json'), JSON.stringify(auth))
    return codexAccount(home.path)
  }
  expect(codexAccount(home.path)).toBeUndefined()
  expect(login('ann')).toBe(login('ann', {}, 2))
  const withKey = (key: string) => login('', { OPENAI_API_KEY: key, tokens: null })
  expect(new Set([login('ann'), login('bob'), withKey('sk-1'), withKey('sk-2')]).size).toBe(4)
  expect(withKey('sk-1')).not.toContain('sk-1')
})
