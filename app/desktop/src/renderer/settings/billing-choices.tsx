import type { AgentRuntimeRegistry, Availability } from '@quillmere/domain/registry'
import { createMemo, createSignal, Show } from 'solid-js'
import { t } from '../text/t.ts'
import type { Currency } from './amounts.ts'
import { ChoiceRow, TabRow } from './section.tsx'

const DEFAULT_PROVIDER = 'zevavaduvu'

interface BillingProvider {
  id: string
  label: string
  availability: Availability
}

/** Returns the providers whose models are paid from the user's balance. */
function settingsBillingProviders(registry: AgentRuntimeRegistry): BillingProvider[] {
  const paid = registry.runtimes
    .flatMap(({ providers }) => providers)
    .filter(
      ({ transport, billingMode }) =>
        transport === 'quillmere-gateway' && billingMode === 'quillmere-balance',
    )
  return [...new Map(paid.map(({ id, label, availability }) => [id, { id, label, availability }])).values()]
}

/** The currency and the provider that the user has selected in a section of the settings. The sections on usage and
 * on prices have one each. */
export function createBillingChoices(registry: () => AgentRuntimeRegistry) {
  const [currency, setCurrency] = createSignal<Currency>('CNY')
  const [chosen, setProvider] = createSignal(DEFAULT_PROVIDER)
  const providers = createMemo(() => settingsBillingProviders(registry()))
  return {
    currency,
    setCurrency,
    providers,
    /** Returns the selected provider. If it no longer exists, returns the first one. */
    provider: () =>
      providers().some(({ id }) => id === chosen()) ? chosen() : (providers()[0]?.id ?? DEFAULT_PROVIDER),
    setProvider,
  }
}

export type BillingChoices = ReturnType<typeof createBillingChoices>

export const CurrencyToggle = (props: { value: Currency; onChange: (currency: Currency) => void }) => (
  <ChoiceRow
    label={t('currency')}
    class="currency"
    value={props.value}
    choices={['USD', 'CNY']}
    onChange={props.onChange}
  >
    {(currency) => (currency === 'USD' ? '$' : '¥')}
  </ChoiceRow>
)

export const ProviderTabs = (props: { choices: BillingChoices }) => (
  <TabRow
    label={t('provider')}
    value={props.choices.provider()}
    tabs={props.choices.providers().map(({ id, label, availability }) => ({
      id,
      ariaLabel: `${label}, ${availability}`,
      label: (
        <>
          {label}
          <Show when={availability !== 'available'}>
            <small>{t(availability === 'reserved' ? 'reserved' : 'unavailable')}</small>
          </Show>
        </>
      ),
    }))}
    onChange={props.choices.setProvider}
  />
)
