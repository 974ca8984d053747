import { expect, test } from 'vitest'
import { BOOTSTRAP_MANAGED_MODEL_CATALOG } from './overlay.ts'
import { previewUsageSummary, normalizeSubscriptionUsageSummary as read } from './usage.ts'

const totals = (tokens: number, cost = tokens) => ({ totalTokens: tokens, billedCostUsdMicros: cost })
const byModel = (...rows: unknown[]) => read({ usage: { byModel: rows } }).usage

test.each([undefined, null, [], 'x', {}, { billing: 1, pricing: [], subscription: 'x', usage: null }])(
  '%j gives the complete preview',
  (answer) => {
    const timeless = (summary: object) =>
      JSON.parse(JSON.stringify(summary, (_, value) => (/^\d{4}-.*Z$/.test(value) ? 'now' : value)))
    const preview = timeless(previewUsageSummary())
    preview.usage.byModel[0].modelName = 'GPT-5.6 Sol'
    expect(timeless(read(answer))).toEqual(preview)
  },
)

test('money and counts are whole and never negative, texts are texts', () => {
  const { billing, subscription, pricing, usage } = read({
    billing: {
      balanceUsdCents: 1234.5,
      creditUsdCents: -250,
      totalSpentUsdMicros: '1234',
      enforcementAvailable: 1,
      rechargeOptionsUsd: [10.4, 25, 0, '5'],
      rechargeHistory: [
        { id: ' a ', method: 'cash', amountCnyCents: null, provider: 5, completedAt: 7 },
        { id: ' ' },
        null,
      ],
    },
    subscription: { name: 5, weeklyLimitTokens: '9', weeklyLimitLabel: {} },
    pricing: { modelName: {}, inputUsdPerMillion: -1, outputUsdPerMillion: 0.25, sourceUrl: 3 },
    usage: { period: { label: 7 }, weekPercent: 3.5, updatedAt: 0 },
  })
  expect(billing).toMatchObject({
    balanceUsdCents: 1235,
    creditUsdCents: 0,
    totalSpentUsdMicros: 0,
    enforcementAvailable: false,
    rechargeOptionsUsd: [10, 25],
  })
  expect(billing.rechargeHistory).toEqual([
    {
      id: 'a',
      method: 'card',
      provider: '',
      status: 'pending',
      amountUsdCents: 0,
      amountCnyCents: null,
      currencyExchangeRate: null,
      balanceBeforeUsdCents: 0,
      balanceAfterUsdCents: 0,
      createdAt: '',
      completedAt: null,
    },
  ])
  expect(subscription).toMatchObject({
    name: 'Free Preview',
    weeklyLimitTokens: null,
    weeklyLimitLabel: 'Unlimited',
  })
  expect(pricing).toMatchObject({ modelName: 'gpt-5.6-sol-zevavaduvu', outputUsdPerMillion: 0.25 })
  expect(pricing.inputUsdPerMillion).toBeGreaterThan(0)
  expect(usage).toMatchObject({ period: { label: 'This week' }, weekPercent: 3.5 })
  expect(Date.parse(usage.updatedAt)).toBeGreaterThan(0)
})

test.each([
  [{ rechargeAvailable: true }, [true, false, false]],
  [{ rechargeAvailable: true, rechargeMethods: { alipay: true, card: 'yes' } }, [false, false, true]],
  [{ rechargeMethods: {} }, [false, false, false]],
])('%j opens the recharge methods %j', (billing, open) => {
  const { rechargeMethods, rechargeAvailable } = read({ billing }).billing
  expect([rechargeMethods.card, rechargeMethods.wechat_pay, rechargeMethods.alipay]).toEqual(open)
  expect(rechargeAvailable).toBe(open.includes(true))
})

test('an answer that does not tell models apart gives one row with everything', () => {
  const { usage } = read({ usage: { requestCount: 4, totals: { estimatedCostUsdMicros: 1500 } } })
  expect(usage.byModel).toMatchObject([
    {
      id: 'gpt-5.6-sol-zevavaduvu',
      modelName: 'gpt-5.6-sol-zevavaduvu',
      requestCount: 4,
      textRequestCount: 4,
      totals: { billedCostUsdMicros: 1500 },
    },
  ])
  expect(byModel().byModel).toEqual([])
})

test('rows of one model are added up, each counted once', () => {
  const { byModel: rows, imageByModel } = byModel(
    {
      id: 'gpt-5.5-zevavaduvu',
      modelName: 'gpt-5.5-zevavaduvu',
      provider: 'zevavaduvu',
      status: 'reserved',
      requestCount: 5,
      imageRequestCount: 3,
      imageCount: 4,
      totals: totals(100),
      textTotals: totals(70),
      imageTotals: totals(30),
      imageTokenDetails: { imageOutputTokens: 30 },
    },
    { id: 'gpt-5.5', modelName: 'x', provider: 'openrouter', requestCount: 1 },
    { id: 'GPT-5.5', modelName: 'GPT-5.5', requestCount: 2, totals: totals(10, 7) },
    { id: 'local-gpt-5.5', modelName: 'x', provider: 'local-codex', requestCount: 9 },
    { id: 'constructor', modelName: '__proto__', requestCount: 1 },
    { id: ' ', modelName: 'x' },
    { id: 5, modelName: 'x' },
    null,
  )
  expect(rows.map(({ provider, modelName }) => [provider, modelName])).toEqual([
    ['zevavaduvu', 'GPT-5.5'],
    ['openrouter', 'x'],
    ['zevavaduvu', '__proto__'],
  ])
  expect(rows[0]).toMatchObject({
    status: 'available',
    requestCount: 7,
    textRequestCount: 4,
    imageRequestCount: 3,
    imageCount: 4,
    totals: totals(110, 107),
    textTotals: totals(80, 77),
    imageTotals: totals(30),
  })
  expect(imageByModel).toMatchObject([
    {
      id: 'gpt-image-2',
      provider: 'zevavaduvu',
      requestCount: 3,
      textRequestCount: 0,
      totals: totals(30),
      textTotals: totals(0),
      imageTokenDetails: { imageOutputTokens: 30 },
    },
  ])
})

test('live price rows take the places of the rows that they replace', () => {
  const items = read({
    pricing: {
      items: [
        { id: 'GPT-5.6-Terra-zevavaduvu', modelName: 'Terra', provider: 'zevavaduvu', inputUsdPerMillion: 9 },
        {
          id: 'new',
          modelName: 'New',
          provider: 'openrouter',
          imageGeneration: { enabled: 'true', modelName: 'x' },
        },
        { id: 'local-gpt-5.5', modelName: 'Mine', provider: 'local-codex' },
      ],
    },
  }).pricing.items
  const defaults = previewUsageSummary().pricing.items
  expect(items).toHaveLength(defaults.length + 1)
  expect(items[1]).toMatchObject({ modelName: 'Terra', inputUsdPerMillion: 9, outputUsdPerMillion: null })
  expect(items.at(-1)).toMatchObject({ id: 'new', imageGeneration: { enabled: false, provider: 'custom' } })
  expect(defaults[1]).toMatchObject({
    modelName: 'GPT-5.6 Terra',
    imageGeneration: { enabled: true, modelName: 'gpt-image-2', endpoint: '/images/generations' },
  })
})

test('a catalog that cannot be read leaves the rest of the answer', () => {
  const { billing, pricing } = read({
    billing: { balanceUsdCents: 5 },
    pricing: { catalog: { schemaVersion: 2 }, formula: 'x' },
  })
  expect(pricing.catalog).toBe(BOOTSTRAP_MANAGED_MODEL_CATALOG)
  expect([billing.balanceUsdCents, pricing.formula]).toEqual([5, 'x'])
})
