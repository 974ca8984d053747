import type { AuthSession } from '@quillmere/domain/cloud-records'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { forgetModules } from '../lib/testing/forget-modules.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'

let account: typeof import('./account.ts')
let { bridge } = installMemoryBridge()
const plain = new Map<string, string>()

/** Functions that send the service's response to a pending request, by path. */
let answers: Record<string, (response: Response) => void> = {}
const answer = (path: string, body: unknown, status = 200) =>
  answers[path]!(new Response(JSON.stringify(body), { status }))

beforeEach(async () => {
  forgetModules()
  ;({ bridge } = installMemoryBridge())
  answers = {}
  plain.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => plain.get(key) ?? null,
    removeItem: (key: string) => plain.delete(key),
  })
  vi.stubGlobal(
    'fetch',
    (url: string) =>
      new Promise<Response>((resolve) => {
        answers[new URL(url).pathname.replace('/v1', '')] = resolve
      }),
  )
  account = await import('./account.ts')
})
afterEach(() => vi.unstubAllGlobals())

const sessionOf = (token: string, expiresAt = '2099-01-01T00:00:00.000Z'): AuthSession => ({
  session: { token, expiresAt },
  user: { id: token, email: `${token}@example.com`, displayName: token },
})
const credentials = { email: 'a@example.com', password: 'secret-password' }
const sent = (path: string) => vi.waitUntil(() => answers[path])

test('only a complete session that has not expired is used', async () => {
  const cases: [unknown, 'used' | 'kept' | 'removed'][] = [
    [sessionOf('a'), 'used'],
    [sessionOf('a', ''), 'used'],
    [sessionOf('a', 'soon'), 'used'],
    [sessionOf('a', new Date().toISOString()), 'removed'],
    [{ session: { token: 'a' } }, 'kept'],
    [{ session: {}, user: { id: 'a' } }, 'kept'],
  ]
  for (const [stored, outcome] of cases) {
    await bridge.session.save(stored as AuthSession, null)
    const label = JSON.stringify(stored)
    expect(await account.readStoredAuthSession(), label).toEqual(outcome === 'used' ? stored : null)
    expect(Boolean(await bridge.session.read()), label).toBe(outcome !== 'removed')
  }
})

test('a session that an older version kept in the clear is taken over once', async () => {
  plain.set('quillmere.auth.session', JSON.stringify(sessionOf('old')))
  expect(await account.readStoredAuthSession()).toEqual(sessionOf('old'))
  expect(await bridge.session.read()).toEqual(sessionOf('old'))
  expect(plain.size).toBe(0)
})

test('a slow sign-out leaves the next user signed in', async () => {
  await bridge.session.save(sessionOf('ada'), null)
  await account.clearStoredAuthSession('ada')
  const leaving = account.logout('ada')
  const coming = account.loginWithEmail(credentials)
  await sent('/auth/login')
  answer('/auth/login', sessionOf('bob'))
  await coming
  answer('/auth/logout', { error: { message: 'Too late' } }, 400)
  await expect(leaving).rejects.toThrow('Too late')
  expect(await bridge.session.read()).toEqual(sessionOf('bob'))
})

test('signing out without a network ends the session here at once, and in the cloud when it can be reached', async () => {
  await bridge.session.save(sessionOf('ada'), null)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const online = fetch
  const offline = vi.fn(() => Promise.reject(new TypeError('Failed to fetch')))
  vi.stubGlobal('fetch', offline)
  const leaving = account.logout('ada')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(offline.mock.calls.length).toBeGreaterThan(2)
  expect(await bridge.session.read()).toBeNull()
  vi.stubGlobal('fetch', online)
  await vi.advanceTimersByTimeAsync(10_000)
  answer('/auth/logout', {})
  await leaving
})

test('a password change that answers after the sign-out signs nobody in', async () => {
  const input = { ...credentials, verificationCode: '123456' }
  await bridge.session.save(sessionOf('ada'), null)
  const changing = account.resetPassword(input, 'ada')
  await sent('/auth/reset-password')
  await account.clearStoredAuthSession('ada')
  answer('/auth/reset-password', sessionOf('ada-2'))
  await changing
  expect(await bridge.session.read()).toBeNull()

  // The user signs out while the new session is being stored.
  await bridge.session.save(sessionOf('ada'), null)
  const saving = account.saveAuthSession(sessionOf('ada-3'), 'ada')
  void account.clearStoredAuthSession('ada')
  expect(await saving).toBe(false)
  expect(await bridge.session.read()).toBeNull()
})

test('of two sign-ins at the same time the first to succeed counts', async () => {
  const slow = account.loginWithEmail(credentials)
  const quick = account.registerWithEmail({ ...credentials, displayName: 'B', verificationCode: '123456' })
  await sent('/auth/register')
  answer('/auth/register', sessionOf('bob'))
  await quick
  answer('/auth/login', sessionOf('ada'))
  await expect(slow).rejects.toThrow()
  expect(await bridge.session.read()).toEqual(sessionOf('bob'))
})

test('an answer without a token or a user stores nothing', async () => {
  for (const body of [{}, { session: { token: 'a' } }, { session: {}, user: { id: 'a' } }]) {
    const coming = account.loginWithEmail(credentials)
    await sent('/auth/login')
    answer('/auth/login', body)
    await expect(coming).rejects.toThrow('Authentication failed')
    answers = {}
  }
  expect(await bridge.session.read()).toBeNull()
})
