import type { RechargeMethod } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import { createRechargeCheckout } from '../models/usage-api.ts'
import { t } from '../text/t.ts'
import { createNotices } from './actions.ts'
import { type Currency, formatCents } from './amounts.ts'
import type { SettingsDialogProps } from './sections.ts'
import type { Usage } from './usage.ts'

/** Manages the section in which the user adds money to the balance. The user pays on a web page in the system's
 * browser. This section opens that page, and loads the new balance afterwards. */
export function createRecharge(props: SettingsDialogProps, usage: Usage, currency: () => Currency) {
  const notices = createNotices()
  const starting = notices.createAction()
  const refreshing = notices.createAction()
  const [method, setMethod] = createSignal<RechargeMethod>('card')
  const [chosenAmount, setAmount] = createSignal(5)
  /** Address of the payment page that was opened last. */
  const [checkoutUrl, setCheckoutUrl] = createSignal<string>()

  const billing = () => usage.summary().billing
  const amounts = () => billing().rechargeOptionsUsd
  const amount = () => (amounts().includes(chosenAmount()) ? chosenAmount() : amounts()[0]!)
  const isAvailable = () => billing().rechargeMethods[method()]

  const startRechargeCheckout = () =>
    starting.run(async () => {
      if (!isAvailable()) throw new Error(t('rechargeUnavailable'))
      const { checkoutUrl: url } = await createRechargeCheckout(
        props.session.session.token,
        amount(),
        method(),
      )
      if (!isWebAddress(url)) throw new Error('Checkout URL is unavailable.')
      window.open(url, '_blank', 'noopener,noreferrer')
      setCheckoutUrl(url)
      return t('rechargeCheckoutOpened')
    }, 'Failed to start recharge checkout.')

  const refreshAfterRecharge = () =>
    refreshing.run(async () => {
      await usage.refreshUsage()
      return t('rechargeBalanceUpdated', { balance: formatCents(billing().balanceUsdCents, currency()) })
    }, 'Failed to refresh billing balance.')

  return {
    notice: notices.notice,
    method,
    setMethod,
    amounts,
    amount,
    setAmount,
    isAvailable,
    starting: starting.busy,
    refreshing: () => refreshing.busy() || usage.loading(),
    checkoutUrl,
    startRechargeCheckout,
    refreshAfterRecharge,
  }
}

export type Recharge = ReturnType<typeof createRecharge>

const isWebAddress = (value: unknown): value is string =>
  typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value)
