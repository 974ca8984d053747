import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createRechargeCheckout, getSubscriptionUsage } from './usage-api.ts'

let answer = { status: 200, body: '' }
let seen: unknown[] = []
const cloud = createServer(async (request, response) => {
  seen = [request.method, request.url, request.headers.authorization, await text(request)]
  response.writeHead(answer.status).end(answer.body)
})

beforeAll(async () => {
  await new Promise<void>((listening) => cloud.listen(0, '127.0.0.1', listening))
  const baseUrl = `http://127.0.0.1:${(cloud.address() as AddressInfo).port}/v1`
  globalThis.quillmere = {
    version: '',
    config: { getApiConfig: async () => ({ baseUrl }) },
    log: { event: async () => {} },
  } as never
})
afterAll(() => {
  globalThis.quillmere = undefined
  cloud.close()
})

test('usage is asked for as the signed-in user, and a refusal arrives with its status and sentence', async () => {
  answer = { status: 200, body: '{"billing":{"balanceUsdCents":7}}' }
  expect((await getSubscriptionUsage('secret')).billing.balanceUsdCents).toBe(7)
  expect(seen).toEqual(['GET', '/v1/me/usage', 'Bearer secret', ''])

  answer = { status: 402, body: '{"error":{"message":"Top up first."}}' }
  await expect(getSubscriptionUsage('secret')).rejects.toMatchObject({
    status: 402,
    message: 'Top up first.',
  })
})

test.each(['', 'null', '[]', '7', '<html>'])(
  'the answer %j is no summary and no payment page',
  async (body) => {
    answer = { status: 200, body }
    await expect(getSubscriptionUsage('secret')).rejects.toThrow()
    expect(await createRechargeCheckout('secret', 20)).toEqual({})
  },
)

test('a recharge asks for a payment page', async () => {
  answer = { status: 200, body: '{"checkoutUrl":"https://pay.example/1"}' }
  expect(await createRechargeCheckout('secret', 20)).toEqual({ checkoutUrl: 'https://pay.example/1' })
  expect(seen).toEqual([
    'POST',
    '/v1/billing/recharge-checkout',
    'Bearer secret',
    '{"amountUsd":20,"method":"card"}',
  ])
  answer = { status: 400, body: '{"error":{"message":"Not offered."}}' }
  await expect(createRechargeCheckout('secret', 3, 'alipay')).rejects.toMatchObject({ status: 400 })
})
