import { For, Show } from 'solid-js'
import type { RechargeHistoryItem } from '../models/usage.ts'
import { t } from '../text/t.ts'
import type { Currency } from './amounts.ts'
import {
  formatRechargeBalanceChange,
  formatRechargeHistoryAmount,
  formatRechargeHistoryTime,
  rechargeHistoryStatusLabel,
  rechargeMethodNames,
} from './recharge-labels.ts'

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
