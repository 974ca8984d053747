import { USD_TO_CNY_EXCHANGE_RATE } from '@quillmere/domain/prices'
import { normalizeNumber as normalizeCount } from '../models/usage-fields.ts'
import { t } from '../text/t.ts'

/** The currency in which amounts are shown. Amounts are always stored in US dollars, and only converted to
 * yuan for display. */
export type Currency = 'USD' | 'CNY'

/** Text for a missing value. */
export const NO_FIGURE = '-'

export const formatInteger = (count: unknown): string => normalizeCount(count).toLocaleString('en-US')

export const formatFullTokens = (count: unknown): string => `${formatInteger(count)} tokens`

const UNITS = [
  ['B', 1_000_000_000],
  ['M', 1_000_000],
  ['K', 1000],
] as const

/** Shortens a count to about three characters, such as "1.2M". */
export function formatTokens(count: unknown): string {
  const tokens = normalizeCount(count)
  const unit = UNITS.find(([, size]) => tokens >= size)
  if (!unit) return formatInteger(tokens)
  const [letter, size] = unit
  const digits = tokens < 10 * size ? 10 : 1
  return `${Math.round((tokens * digits) / size) / digits}${letter}`
}

export function formatCurrency(usd: number, currency: Currency, decimals = 2): string {
  return written(currency === 'CNY' ? usd * USD_TO_CNY_EXCHANGE_RATE : usd, currency, decimals)
}

function written(amount: number, currency: Currency, decimals: number): string {
  return new Intl.NumberFormat('en-US', {
    style: 'currency',
    currency,
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  }).format(Number.isFinite(amount) ? Math.max(0, amount) : 0)
}

export const formatCents = (usdCents: number, currency: Currency): string =>
  formatCurrency(usdCents / 100, currency)

/** Formats an amount that is in the given currency already, without converting it. */
export const formatRawCents = (cents: number, currency: Currency): string =>
  written(normalizeCount(cents) / 100, currency, 2)

/** Formats an amount with two decimals. An amount below one cent gets four, because it would otherwise be shown as
 * 0. */
export function formatMicros(usdMicros: number, currency: Currency): string {
  const usd = normalizeCount(usdMicros) / 1_000_000
  return formatCurrency(usd, currency, usd > 0 && usd < 0.01 ? 4 : 2)
}

/** Returns how many decimals a price needs to show its first two digits that are not 0. */
function rateFractionDigits(shown: number): number {
  if (!(shown > 0 && shown < 1)) return 2
  return Math.min(8, 2 + Math.max(0, Math.ceil(-Math.log10(shown)) - 1))
}

const formatRate = (usdPerMillion: number, currency: Currency): string => {
  const shown = currency === 'CNY' ? usdPerMillion * USD_TO_CNY_EXCHANGE_RATE : usdPerMillion
  return `${formatCurrency(usdPerMillion, currency, rateFractionDigits(shown))} / 1M`
}

export const formatNullableRate = (rate: number | null, currency: Currency): string =>
  rate === null ? t('reserved') : formatRate(rate, currency)

export const formatOptionalRate = (rate: number | null, currency: Currency): string =>
  rate === null ? NO_FIGURE : formatRate(rate, currency)
