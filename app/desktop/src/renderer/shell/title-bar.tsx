import Globe from 'lucide-solid/icons/globe'
import { toggleWindowMaximize } from '../lib/bridge.ts'
import { t } from '../text/t.ts'
import './title-bar.css'

interface AppTitlebarProps {
  title: string
  /** The user's balance as a text. Empty while the balance is unknown. */
  balanceLabel: string
  balanceTitle: string
  balanceHighlighted: boolean
  balanceLow: boolean
  onOpenBilling: () => void
}

export function AppTitlebar(props: AppTitlebarProps) {
  const browserLabel = () => `${t('browser')} · ${t('comingSoon')}`
  return (
    <header class="bar titlebar" on:dblclick={toggleWindowMaximize}>
      <h1 class="cut" title={props.title}>
        {props.title}
      </h1>
      <button type="button" class="icon-button" title={browserLabel()} aria-label={browserLabel()} disabled>
        <Globe size={16} />
      </button>
      <button
        type="button"
        class="icon-button balance"
        classList={{ highlighted: props.balanceHighlighted, low: props.balanceLow }}
        hidden={!props.balanceLabel}
        title={props.balanceTitle}
        aria-label={props.balanceTitle}
        onClick={(event) => {
          event.stopPropagation()
          props.onOpenBilling()
        }}
      >
        {props.balanceLabel}
      </button>
    </header>
  )
}
