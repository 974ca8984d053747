import { expect, test } from 'vitest'
import {
  formatCents,
  formatFullTokens,
  formatMicros,
  formatNullableRate,
  formatOptionalRate,
  formatTokens,
} from './amounts.ts'
import {
  formatRechargeBalanceChange,
  formatRechargeHistoryAmount,
  formatRechargeOption,
} from './recharge-labels.ts'

test('amounts, counts and rates keep the digits that matter', () => {
  expect([999, 1000, 1500, 1450, 9960, 12_345, 999_999, 1_234_567, 2_340_000_000].map(formatTokens)).toEqual([
    '999',
    '1K',
    '1.5K',
    '1.5K',
    '10K',
    '12K',
    '1000K',
    '1.2M',
    '2.3B',
  ])
  expect(formatFullTokens(1_234_567)).toBe('1,234,567 tokens')
  expect([formatCents(1234, 'USD'), formatCents(1234, 'CNY')]).toEqual(['$12.34', 'CN¥83.91'])
  expect([4321, 9999, 10_000, 0, -5].map((micros) => formatMicros(micros, 'USD'))).toEqual([
    '$0.0043',
    '$0.0100',
    '$0.01',
    '$0.00',
    '$0.00',
  ])
  expect(formatMicros(4321, 'CNY')).toBe('CN¥0.0294')
  expect([1.25, 0.05, 0, null].map((rate) => formatNullableRate(rate, 'USD'))).toEqual([
    '$1.25 / 1M',
    '$0.050 / 1M',
    '$0.00 / 1M',
    'Reserved',
  ])
  expect([formatNullableRate(0.05, 'CNY'), formatOptionalRate(null, 'CNY')]).toEqual(['CN¥0.34 / 1M', '-'])
})

test('a recharge is offered and recorded in both currencies', () => {
  expect([formatRechargeOption(5, true), formatRechargeOption(5, false)]).toEqual([
    '$5 / CN¥34',
    'CN¥34 / $5',
  ])
  const record = {
    id: 'r',
    method: 'card' as const,
    provider: '',
    status: 'completed',
    amountUsdCents: 500,
    amountCnyCents: 3500,
    currencyExchangeRate: null,
    balanceBeforeUsdCents: 1000,
    balanceAfterUsdCents: 1500,
    createdAt: '',
    completedAt: null,
  }
  expect(formatRechargeHistoryAmount(record)).toBe('CN¥35.00 / $5.00')
  expect(formatRechargeBalanceChange(record, 'USD')).toBe('$10.00 -> $15.00')
  const unknown = { ...record, balanceAfterUsdCents: null }
  expect(
    ['completed', 'canceled', 'new'].map((status) =>
      formatRechargeBalanceChange({ ...unknown, status }, 'CNY'),
    ),
  ).toEqual(['+CN¥34.00', '-', 'Waiting for payment'])
})
