import { expect, test } from 'vitest'
import { caller, openCloud } from './testing/people.ts'

const minutes = 60_000
const days = 24 * 60 * minutes

test('a code serves one address and one purpose once, for 10 minutes and 5 tries', async () => {
  const cloud = await openCloud()
  const nobody = caller(cloud.url)
  const email = 'Ann@Example.com'
  const ask = () => nobody('POST /auth/email-code/send', { email, purpose: 'register' })
  const register = (verificationCode: string | undefined, as = email) =>
    nobody('POST /auth/register', { email: as, password: 'a good one', displayName: 'Ann', verificationCode })

  const forged = { email: `ann@example.com\u001b[2J`, purpose: 'register' }
  expect((await nobody('POST /auth/email-code/send', forged)).status).toBe(400)
  expect((await ask()).body).toEqual({ cooldownSeconds: 60 })
  expect((await ask()).status).toBe(429)
  const code = cloud.emailCode(email, 'register')!
  expect((await register(code, 'bob@example.com')).status).toBe(400)
  const reset = { email, password: 'x', verificationCode: code }
  expect((await nobody('POST /auth/reset-password', reset)).status).toBe(400)
  cloud.wait(11 * minutes)
  expect((await register(code)).status).toBe(400)

  await ask()
  const next = cloud.emailCode(email, 'register')!
  const wrong = next === '000000' ? '000001' : '000000'
  for (let tries = 0; tries < 5; tries++) expect((await register(wrong)).status).toBe(400)
  expect((await register(next)).status).toBe(400)

  cloud.wait(1 * minutes)
  await ask()
  const { status, body } = await register(cloud.emailCode(email, 'register'))
  expect([status, body.user.email, body.session.token]).toEqual([200, 'ann@example.com', expect.any(String)])
  expect((await register(cloud.emailCode(email, 'register'))).status).toBe(400)
})

test('a session ends by its time, by signing out and by a new password, and no other one with it', async () => {
  const cloud = await openCloud()
  const bob = cloud.person('bob')
  const login = async (password = 'a good one') => {
    const answer = await caller(cloud.url)('POST /auth/login', { email: 'ann@example.com', password })
    return Object.assign(caller(cloud.url, answer.body.session?.token), { status: answer.status })
  }
  const ann = cloud.person('ann')
  const [second, third] = [await login(), await login()]

  expect((await second('POST /auth/logout')).body).toEqual({})
  expect([(await second('GET /me')).status, (await third('GET /me')).status]).toEqual([401, 200])

  const email = 'ann@example.com'
  await caller(cloud.url)('POST /auth/email-code/send', { email, purpose: 'reset_password' })
  const verificationCode = cloud.emailCode(email, 'reset_password')
  const { body } = await ann('POST /auth/reset-password', { email, password: 'new', verificationCode })
  expect([(await ann('GET /me')).status, (await third('GET /me')).status]).toEqual([401, 401])
  expect([(await login()).status, (await login('new')).status]).toEqual([401, 200])
  expect((await bob('GET /me')).status).toBe(200)

  const latest = caller(cloud.url, body.session.token)
  cloud.wait(29 * days)
  expect((await latest('GET /me')).body.user.displayName).toBe('ann')
  cloud.wait(1 * days)
  expect((await latest('GET /me')).status).toBe(401)
})
