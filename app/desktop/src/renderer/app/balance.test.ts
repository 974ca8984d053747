import { expect, test, vi } from 'vitest'
import { useCloud } from '../lib/testing/signed-in.ts'
import { createBalance, formatBalanceCents } from './balance.ts'
import { createModels } from './models.ts'
import { createSession } from './session.ts'

const kit = useCloud()

test('a balance decides on billed prompts, and one that cannot be read keeps nobody from working', async () => {
  const ada = kit.person()
  const balance = kit.open(ada, () => createBalance(createSession(ada), createModels()))
  const isAvailable = () => balance.hasAvailableModelBalance(ada.session.token)
  kit.cloud.setBalance(ada.user.email, 999)
  expect(await isAvailable()).toBe(true)
  await vi.waitUntil(() => balance.balanceUsdCents() === 999)
  kit.cloud.setBalance(ada.user.email, 0)
  expect(await isAvailable()).toBe(false)
  expect(balance.balanceHighlighted()).toBe(true)
  // The service sends invoices, so a balance of 0 does not prevent any prompts.
  kit.cloud.setUsage(ada.user.email, { billing: { enforcementAvailable: false } })
  expect([await isAvailable(), balance.limitUsdCents(), balance.isLow()]).toEqual([true, null, false])
  kit.cloud.setUsage(ada.user.email, {})
  expect([await isAvailable(), balance.limitUsdCents(), balance.isLow()]).toEqual([false, 0, true])
  kit.cloud.answer('GET /me/usage', { status: 500 })
  expect([await isAvailable(), balance.balanceUsdCents()]).toEqual([true, 0])
  const silent = kit.cloud.hold('GET /me/usage')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const asking = isAvailable()
  await silent.arrived
  vi.advanceTimersByTime(5000)
  expect(await asking).toBe(true)
  vi.useRealTimers()
  silent.release()
})

test.each([
  [999, 'USD', 'en-US', '$9.99'],
  [999, 'CNY', 'zh-CN', '¥67.93'],
  [-5, 'USD', 'en-US', '$0.00'],
] as const)('%d cents in %s', (cents, currency, locale, shown) => {
  expect(formatBalanceCents(cents, currency, locale)).toBe(shown)
})
