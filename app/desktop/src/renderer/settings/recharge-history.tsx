import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { For, Show } from 'solid-js'
import type { RechargeHistoryItem } from '../models/usage.ts'
import type { TextKey } from '../text/keys.ts'
import { currentLanguage, t } from '../text/t.ts'
import { type Currency, formatCents, formatRawCents, NO_FIGURE } from './amounts.ts'

export const rechargeMethodNames: Record<RechargeMethod, TextKey> = {
  card: 'creditCardRecharge',
  wechat_pay: 'wechatRecharge',
  alipay: 'alipayRecharge',
}

interface RechargeHistoryProps {
  records: readonly RechargeHistoryItem[]
  currency: Currency
}

export const RechargeHistory = (props: RechargeHistoryProps) => (
  <Show when={props.records.length} fallback={<p class="list-empty">{t('rechargeHistoryEmpty')}</p>}>
    <table class="recharge-history" aria-label={t('rechargeHistory')}>
      <thead>
        <tr>
          <th scope="col">{t('rechargeHistoryTime')}</th>
          <th scope="col">{t('rechargeHistoryMethod')}</th>
          <th scope="col">{t('rechargeHistoryAmount')}</th>
          <th scope="col">{t('rechargeHistoryStatus')}</th>
          <th scope="col">{t('rechargeHistoryBalanceChange')}</th>
        </tr>
      </thead>
      <tbody>
        <For each={props.records}>
          {(record) => (
            <tr>
              <td>{formatRechargeHistoryTime(record)}</td>
              <td>{t(rechargeMethodNames[record.method])}</td>
              <td>{formatRechargeHistoryAmount(record)}</td>
              <td classList={{ completed: record.status === 'completed' }}>
                {rechargeHistoryStatusLabel(record)}
              </td>
              <td>{formatRechargeBalanceChange(record, props.currency)}</td>
            </tr>
          )}
        </For>
      </tbody>
    </table>
  </Show>
)

function formatRechargeHistoryTime({ completedAt, createdAt }: RechargeHistoryItem): string {
  const time = new Date(completedAt || createdAt)
  if (Number.isNaN(time.getTime())) return NO_FIGURE
  return new Intl.DateTimeFormat(currentLanguage(), {
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
  }).format(time)
}

export function formatRechargeHistoryAmount({ amountCnyCents, amountUsdCents }: RechargeHistoryItem): string {
  const usd = formatRawCents(amountUsdCents, 'USD')
  return amountCnyCents === null ? usd : `${formatRawCents(amountCnyCents, 'CNY')} / ${usd}`
}

const hasFailed = (status: string) => status === 'failed' || status === 'canceled'

function rechargeHistoryStatusLabel({ status }: RechargeHistoryItem): string {
  if (status === 'completed') return t('rechargeStatusCompleted')
  return t(hasFailed(status) ? 'rechargeStatusFailed' : 'rechargeStatusPending')
}

export function formatRechargeBalanceChange(record: RechargeHistoryItem, currency: Currency): string {
  const { status, amountUsdCents, balanceBeforeUsdCents: before, balanceAfterUsdCents: after } = record
  if (before !== null && after !== null)
    return `${formatCents(before, currency)} -> ${formatCents(after, currency)}`
  if (status === 'completed') return `+${formatCents(amountUsdCents, currency)}`
  return hasFailed(status) ? NO_FIGURE : t('rechargeBalanceChangePending')
}
