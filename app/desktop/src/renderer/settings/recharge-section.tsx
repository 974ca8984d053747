import Check from 'lucide-solid/icons/check'
import CreditCard from 'lucide-solid/icons/credit-card'
import QrCode from 'lucide-solid/icons/qr-code'
import RefreshCw from 'lucide-solid/icons/refresh-cw'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import { ListError } from '../ui/list-states.tsx'
import type { Currency } from './amounts.ts'
import type { Recharge } from './recharge.ts'
import { RechargeHistory } from './recharge-history.tsx'
import { formatRechargeOption, rechargeMethodNames } from './recharge-labels.ts'
import { ActionButton, Actions, ChoiceRow, Section, TabRow } from './section.tsx'
import type { Usage } from './usage.ts'
import './money.css'

interface RechargeSectionProps {
  recharge: Recharge
  usage: Usage
  /** The currency in which the history shows the balance. */
  currency: Currency
}

export function RechargeSection(props: RechargeSectionProps) {
  const { method, setMethod, refreshing } = props.recharge
  return (
    <Section title="recharge">
      <Show when={!props.usage.isKnown() && props.usage.error()}>
        {(message) => (
          <ListError message={message()} onRetry={props.usage.retry} onClose={props.usage.closeError} />
        )}
      </Show>
      <div class="settings-card">
        <header>
          <h4>{t('rechargePaymentMethod')}</h4>
          <span class="message">{t(rechargeMethodNames[method()])}</span>
        </header>
        <TabRow
          label={t('rechargePaymentMethod')}
          value={method()}
          tabs={(['card', 'wechat_pay', 'alipay'] as const).map((id) => ({
            id,
            label: (
              <>
                {id === 'card' ? <CreditCard size={14} /> : <QrCode size={14} />}
                {t(rechargeMethodNames[id])}
              </>
            ),
          }))}
          onChange={setMethod}
        />
        <Checkout recharge={props.recharge} isKnown={props.usage.isKnown()} />
      </div>
      <div class="settings-card">
        <header>
          <div>
            <h4>{t('rechargeHistory')}</h4>
            <p class="message">{t('rechargeHistorySubtitle')}</p>
          </div>
          <ActionButton
            icon={RefreshCw}
            label={t('refresh')}
            busyLabel={t('workingEllipsis')}
            busy={refreshing()}
            onClick={props.recharge.refreshAfterRecharge}
          />
        </header>
        <Show when={props.usage.isKnown()}>
          <RechargeHistory
            records={props.usage.summary().billing.rechargeHistory}
            currency={props.currency}
          />
        </Show>
      </div>
    </Section>
  )
}

function Checkout(props: { recharge: Recharge; isKnown: boolean }) {
  const { method, amounts, amount, setAmount, isAvailable, starting, refreshing, notice } = props.recharge
  const isCard = () => method() === 'card'
  return (
    <>
      <ChoiceRow label={t('rechargeAmount')} value={amount()} choices={amounts()} onChange={setAmount}>
        {(offered) => formatRechargeOption(offered, isCard())}
      </ChoiceRow>
      <ul class="recharge-notes message selectable">
        <li>{t(isCard() ? 'rechargeCreemNotice' : 'localRechargeExchangeNotice')}</li>
        <Show when={isCard()}>
          <li>{t('rechargeVatNotice')}</li>
        </Show>
        <li>{t('rechargeSupportNotice')}</li>
      </ul>
      <Actions notice={notice()}>
        <Show when={props.recharge.checkoutUrl()}>
          <ActionButton
            icon={Check}
            label={t('rechargeCompleted')}
            busyLabel={t('workingEllipsis')}
            busy={refreshing()}
            onClick={props.recharge.refreshAfterRecharge}
          />
        </Show>
        <ActionButton
          isMain
          icon={isCard() ? CreditCard : QrCode}
          label={t(rechargeMethodNames[method()])}
          busyLabel={t('workingEllipsis')}
          busy={starting()}
          disabled={!isAvailable()}
          title={props.isKnown && !isAvailable() ? t('rechargeUnavailable') : undefined}
          onClick={props.recharge.startRechargeCheckout}
        />
      </Actions>
      <Show when={props.recharge.checkoutUrl()}>
        {(url) => (
          <p class="message selectable">
            {t('rechargeCheckoutLink')}{' '}
            <a href={url()} target="_blank" rel="noreferrer">
              {url()}
            </a>
          </p>
        )}
      </Show>
    </>
  )
}
