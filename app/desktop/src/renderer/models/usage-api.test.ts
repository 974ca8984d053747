import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Cloud, startCloud } from '../../../../../services/cloud/src/server.ts'
import { createRechargeCheckout, getSubscriptionUsage } from './usage-api.ts'

const dataFolder = mkdtempSync(join(tmpdir(), 'quillmere-usage-'))
const email = 'ada@example.com'
let cloud: Cloud
let token: string

beforeAll(async () => {
  cloud = await startCloud({ dataFolder, pageOrigin: 'https://app.quillmere.localhost' })
  token = cloud.account({ email, password: 'correct horse', displayName: 'Ada' }).session.token
  globalThis.quillmere = {
    version: '',
    config: { getApiConfig: async () => ({ baseUrl: cloud.url }) },
    log: { event: async () => {} },
  } as never
})
afterAll(async () => {
  globalThis.quillmere = undefined
  await cloud.close()
  rmSync(dataFolder, { recursive: true, force: true })
})

test('balance and recharges are those of the signed-in user', async () => {
  cloud.setBalance(email, 1234)
  const { checkoutUrl } = await createRechargeCheckout(token, 20, 'alipay')
  expect(await (await fetch(String(checkoutUrl))).text()).toContain('Alipay')
  const { billing, pricing } = await getSubscriptionUsage(token)
  expect(billing).toMatchObject({
    balanceUsdCents: 1234,
    rechargeAvailable: true,
    rechargeHistory: [{ method: 'alipay', status: 'pending', amountUsdCents: 2000, amountCnyCents: 13600 }],
  })
  expect(pricing.items.length).toBeGreaterThan(10)
})

test('a refusal arrives with its status and its sentence', async () => {
  await expect(createRechargeCheckout(token, 3)).rejects.toMatchObject({
    status: 400,
    message: 'This amount is not offered.',
  })
  await expect(getSubscriptionUsage('nobody')).rejects.toMatchObject({ name: 'ApiRequestError', status: 401 })
})

test.each([null, [], 7])('the answer %j is no summary and no payment page', async (body) => {
  cloud.answer('GET /me/usage', { status: 200, body })
  cloud.answer('POST /billing/recharge-checkout', { status: 200, body })
  await expect(getSubscriptionUsage(token)).rejects.toThrow()
  expect(await createRechargeCheckout(token, 20)).toEqual({})
})
