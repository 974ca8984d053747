import { buildSettings } from '@quillmere/domain/build-settings'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { isRecord } from '@quillmere/domain/checks'
import type { ManagedModelCatalog, RechargeMethod } from '@quillmere/domain/cloud-records'
import { deepFreeze } from '@quillmere/domain/freeze'
import { BOOTSTRAP_MANAGED_MODEL_CATALOG, normalizeAgentModelCatalogSnapshot } from './overlay.ts'
import {
  DEFAULT_MODEL_PRICING_ITEMS,
  type ModelPricingItem,
  normalizeModelPricingItems,
} from './price-rows.ts'
import {
  fieldsOf,
  finite,
  normalizeNumber,
  normalizePrice,
  numberOrNull,
  text,
  trimmedText,
} from './usage-fields.ts'
import {
  fallbackModelUsageItem,
  imageUsageItemsFromLegacy,
  type ModelUsageItem,
  normalizeModelUsageItems,
  normalizeUsageTotals,
  type UsageTotals,
  zeroUsageTotals,
} from './usage-rows.ts'

/** The user's balance, prices and usage. Every field has a value, even if the cloud's response lacks it. Do not
 * change the object: parts of it are default values that other summaries share. */
export interface UsageSummary {
  billing: {
    balanceUsdCents: number
    creditUsdCents: number
    totalSpentUsdMicros: number
    /** True if the cloud rejects prompts of users without a balance. */
    enforcementAvailable: boolean
    rechargeAvailable: boolean
    rechargeMethods: Record<RechargeMethod, boolean>
    rechargeHistory: readonly RechargeHistoryItem[]
    rechargeOptionsUsd: readonly number[]
  }
  pricing: {
    modelName: string
    inputUsdPerMillion: number
    cachedInputUsdPerMillion: number
    outputUsdPerMillion: number
    sourceUrl: string
    formula: string
    items: readonly ModelPricingItem[]
    catalog: ManagedModelCatalog
  }
  subscription: {
    name: string
    weeklyLimitTokens: number | null
    weeklyLimitLabel: string
    managementAvailable: boolean
  }
  usage: {
    period: { label: string; start: string; end: string }
    requestCount: number
    weekPercent: number | null
    weekPercentLabel: string
    last24Hours: UsageTotals
    weeklyTotals: UsageTotals
    totals: UsageTotals
    byModel: readonly ModelUsageItem[]
    imageByModel: readonly ModelUsageItem[]
    updatedAt: string
  }
}

export interface RechargeHistoryItem {
  id: string
  method: RechargeMethod
  provider: string
  status: string
  amountUsdCents: number
  amountCnyCents: number | null
  currencyExchangeRate: number | null
  balanceBeforeUsdCents: number | null
  balanceAfterUsdCents: number | null
  createdAt: string
  completedAt: string | null
}

const RECHARGE_OPTIONS_USD: readonly number[] = deepFreeze([5, 20, 40, 80])

const defaultModel = DEFAULT_MODEL_PRICING_ITEMS.find(({ id }) => id === DEFAULT_AGENT_MODEL)
const DEFAULT_PRICING = deepFreeze({
  modelName: DEFAULT_AGENT_MODEL,
  inputUsdPerMillion: defaultModel?.inputUsdPerMillion ?? 0,
  cachedInputUsdPerMillion: defaultModel?.cachedInputUsdPerMillion ?? 0,
  outputUsdPerMillion: defaultModel?.outputUsdPerMillion ?? 0,
  sourceUrl: buildSettings.priceListUrl,
  formula: 'billed cost = max(sale token price estimate, known provider cost * 1.15)',
})

/** Returns an empty summary, which is shown while the cloud's summary has not been loaded. */
export function previewUsageSummary(): UsageSummary {
  const now = new Date().toISOString()
  return {
    billing: {
      balanceUsdCents: 0,
      creditUsdCents: 0,
      totalSpentUsdMicros: 0,
      enforcementAvailable: false,
      rechargeAvailable: false,
      rechargeMethods: { card: false, wechat_pay: false, alipay: false },
      rechargeHistory: [],
      rechargeOptionsUsd: RECHARGE_OPTIONS_USD,
    },
    pricing: {
      ...DEFAULT_PRICING,
      items: DEFAULT_MODEL_PRICING_ITEMS,
      catalog: BOOTSTRAP_MANAGED_MODEL_CATALOG,
    },
    subscription: {
      name: 'Free Preview',
      weeklyLimitTokens: null,
      weeklyLimitLabel: 'Unlimited',
      managementAvailable: false,
    },
    usage: {
      period: { label: 'This week', start: now, end: now },
      requestCount: 0,
      weekPercent: null,
      weekPercentLabel: 'Unlimited',
      last24Hours: zeroUsageTotals(),
      weeklyTotals: zeroUsageTotals(),
      totals: zeroUsageTotals(),
      byModel: [fallbackModelUsageItem(0, zeroUsageTotals())],
      imageByModel: [],
      updatedAt: now,
    },
  }
}

/** Converts a response of the cloud to a complete summary. Missing and invalid fields get the values of the empty
 * summary. */
export function normalizeSubscriptionUsageSummary(answer: unknown): UsageSummary {
  const { billing, pricing, subscription, usage } = fieldsOf(answer)
  const preview = previewUsageSummary()
  return {
    billing: readBilling(fieldsOf(billing)),
    pricing: readPricing(fieldsOf(pricing)),
    subscription: readSubscription(fieldsOf(subscription), preview.subscription),
    usage: readUsage(isRecord(usage) ? usage : { ...preview.usage }, preview.usage),
  }
}

type Fields = Record<string, unknown>

function readBilling(billing: Fields): UsageSummary['billing'] {
  const rechargeMethods = normalizeRechargeMethods(billing.rechargeMethods, billing.rechargeAvailable)
  return {
    balanceUsdCents: normalizeNumber(billing.balanceUsdCents),
    creditUsdCents: normalizeNumber(billing.creditUsdCents),
    totalSpentUsdMicros: normalizeNumber(billing.totalSpentUsdMicros),
    enforcementAvailable: billing.enforcementAvailable === true,
    rechargeAvailable: Object.values(rechargeMethods).some(Boolean),
    rechargeMethods,
    rechargeHistory: normalizeRechargeHistory(billing.rechargeHistory),
    rechargeOptionsUsd: normalizeRechargeOptions(billing.rechargeOptionsUsd),
  }
}

/** Returns which payment methods are available. Responses of older servers have no list of methods: they accept cards
 * only. */
function normalizeRechargeMethods(value: unknown, available: unknown): Record<RechargeMethod, boolean> {
  const methods = value ? fieldsOf(value) : { card: available }
  const open = (method: RechargeMethod) => (methods as Fields)[method] === true
  return { card: open('card'), wechat_pay: open('wechat_pay'), alipay: open('alipay') }
}

function normalizeRechargeOptions(value: unknown): readonly number[] {
  const amounts = Array.isArray(value) ? value.map(normalizeNumber).filter((amount) => amount > 0) : []
  return amounts.length > 0 ? amounts : RECHARGE_OPTIONS_USD
}

const normalizeRechargeHistory = (value: unknown): RechargeHistoryItem[] =>
  Array.isArray(value) ? value.flatMap((entry) => normalizeRechargeHistoryItem(fieldsOf(entry)) ?? []) : []

function normalizeRechargeHistoryItem(entry: Fields): RechargeHistoryItem | undefined {
  const id = trimmedText(entry.id, undefined)
  if (!id) return
  const { method } = entry
  return {
    id,
    method: method === 'wechat_pay' || method === 'alipay' ? method : 'card',
    provider: text(entry.provider, ''),
    status: trimmedText(entry.status, 'pending'),
    amountUsdCents: normalizeNumber(entry.amountUsdCents),
    amountCnyCents: numberOrNull(entry.amountCnyCents),
    currencyExchangeRate: finite(entry.currencyExchangeRate),
    balanceBeforeUsdCents: numberOrNull(entry.balanceBeforeUsdCents),
    balanceAfterUsdCents: numberOrNull(entry.balanceAfterUsdCents),
    createdAt: text(entry.createdAt, ''),
    completedAt: text(entry.completedAt, null),
  }
}

const readPricing = (pricing: Fields): UsageSummary['pricing'] => ({
  modelName: text(pricing.modelName, DEFAULT_PRICING.modelName),
  inputUsdPerMillion: normalizePrice(pricing.inputUsdPerMillion, DEFAULT_PRICING.inputUsdPerMillion),
  cachedInputUsdPerMillion: normalizePrice(
    pricing.cachedInputUsdPerMillion,
    DEFAULT_PRICING.cachedInputUsdPerMillion,
  ),
  outputUsdPerMillion: normalizePrice(pricing.outputUsdPerMillion, DEFAULT_PRICING.outputUsdPerMillion),
  sourceUrl: text(pricing.sourceUrl, DEFAULT_PRICING.sourceUrl),
  formula: text(pricing.formula, DEFAULT_PRICING.formula),
  items: normalizeModelPricingItems(pricing.items),
  catalog: normalizeAgentModelCatalogSnapshot(pricing.catalog) ?? BOOTSTRAP_MANAGED_MODEL_CATALOG,
})

const readSubscription = (
  subscription: Fields,
  preview: UsageSummary['subscription'],
): UsageSummary['subscription'] => ({
  name: text(subscription.name, preview.name),
  weeklyLimitTokens: finite(subscription.weeklyLimitTokens),
  weeklyLimitLabel: text(subscription.weeklyLimitLabel, preview.weeklyLimitLabel),
  managementAvailable: subscription.managementAvailable === true,
})

function readUsage(usage: Fields, preview: UsageSummary['usage']): UsageSummary['usage'] {
  const period = fieldsOf(usage.period)
  const requestCount = normalizeNumber(usage.requestCount)
  const totals = normalizeUsageTotals(usage.totals)
  const byModel = Array.isArray(usage.byModel)
    ? normalizeModelUsageItems(usage.byModel)
    : [fallbackModelUsageItem(requestCount, totals)]
  return {
    period: {
      label: text(period.label, preview.period.label),
      start: text(period.start, preview.period.start),
      end: text(period.end, preview.period.end),
    },
    requestCount,
    weekPercent: finite(usage.weekPercent),
    weekPercentLabel: text(usage.weekPercentLabel, preview.weekPercentLabel),
    last24Hours: normalizeUsageTotals(usage.last24Hours),
    weeklyTotals: normalizeUsageTotals(usage.weeklyTotals),
    totals,
    byModel,
    imageByModel: Array.isArray(usage.imageByModel)
      ? normalizeModelUsageItems(usage.imageByModel)
      : imageUsageItemsFromLegacy(byModel),
    updatedAt: text(usage.updatedAt, preview.updatedAt),
  }
}
