import { expect, test } from 'vitest'
import { openCloud } from './testing/people.ts'

test('paying adds to the balance once, cancelling adds nothing, and the history tells both', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const checkout = async (amountUsd: number, method: string) =>
    (await ann('POST /billing/recharge-checkout', { amountUsd, method })).body.checkoutUrl
  const history = async () => (await ann('GET /me/usage')).body.billing.rechargeHistory

  const paid = await checkout(20, 'card')
  const page = await (await fetch(paid)).text()
  expect(page).toContain('Pay')
  expect(await history()).toMatchObject([{ status: 'pending', balanceAfterUsdCents: null }])
  const actions = [...page.matchAll(/action="([^"]+)"/g)].map(([, action]) => new URL(action!, paid))
  for (let times = 0; times < 2; times++) await fetch(actions[0]!, { method: 'POST' })
  await fetch(`${await checkout(5, 'alipay')}/cancel`, { method: 'POST' })

  expect(await history()).toMatchObject([
    { method: 'alipay', status: 'canceled', amountUsdCents: 500, amountCnyCents: 3400 },
    { method: 'card', status: 'completed', balanceBeforeUsdCents: 2000, balanceAfterUsdCents: 4000 },
  ])
  expect((await ann('GET /me/usage')).body.billing.balanceUsdCents).toBe(4000)
  expect((await ann('POST /billing/recharge-checkout', { amountUsd: 7, method: 'card' })).status).toBe(400)
})

test('a call costs what the price list says', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const messages = [{ role: 'user', content: 'Hi' }]
  const spent = async (model: string) => {
    const before = (await ann('GET /me/usage')).body.billing.totalSpentUsdMicros
    const { usage } = (await ann('POST /model/openai/v1/chat/completions', { model, messages })).body
    const { totalSpentUsdMicros } = (await ann('GET /me/usage')).body.billing
    return [totalSpentUsdMicros - before, usage.prompt_tokens, usage.completion_tokens]
  }
  const [cost, input, output] = await spent('kimi-k3-openrouter')
  expect(cost).toBe(3 * input! + 15 * output!)
})
