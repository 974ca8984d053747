import type { Availability } from '@quillmere/domain/registry'
import Bot from 'lucide-solid/icons/bot'
import Check from 'lucide-solid/icons/check'
import Server from 'lucide-solid/icons/server'
import Zap from 'lucide-solid/icons/zap'
import { type JSX, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import { moveFocusInColumn } from '../../ui/arrow-keys.ts'
import { tabStops } from '../../ui/focus.ts'
import type { AgentModelReferencePrice } from '../reference-price.ts'
import type { SelectorStep } from './draft.ts'

interface SelectorColumnProps {
  step: SelectorStep
  label: string
  metaLabel?: string
  children: JSX.Element
}

export function SelectorColumn(props: SelectorColumnProps) {
  let column!: HTMLElement
  return (
    <section
      ref={column}
      class="selector-column"
      data-step={props.step}
      aria-label={props.label}
      onKeyDown={(event) => moveFocusInColumn(event, tabStops(column))}
    >
      <div class="selector-heading">
        <span>{props.label}</span>
        <Show when={props.metaLabel}>
          <span>{props.metaLabel}</span>
        </Show>
      </div>
      {props.children}
    </section>
  )
}

const icons = { runtime: Bot, provider: Server, model: Zap }

interface SelectorOptionProps {
  icon: keyof typeof icons
  label: string
  /** Text of the row's second, smaller line. */
  detail: string
  status?: Availability
  selected: boolean
  disabled?: boolean
  referencePrice?: AgentModelReferencePrice
  onClick: () => void
}

export function SelectorOption(props: SelectorOptionProps) {
  const Icon = icons[props.icon]
  const price = () => (props.referencePrice?.status === 'excluded' ? undefined : props.referencePrice)
  const status = () => (props.status === 'available' ? undefined : props.status)
  return (
    <button
      type="button"
      class="line selector-option"
      classList={{ selected: props.selected, priced: price() !== undefined }}
      aria-pressed={props.selected}
      disabled={props.disabled}
      onClick={() => props.onClick()}
    >
      <Icon size={16} />
      <span class="selector-names">
        <span class="cut" title={props.label}>
          {props.label}
        </span>
        <span class="selector-detail cut" title={props.detail}>
          {props.detail}
        </span>
      </span>
      <Show when={price()}>
        {(shown) => (
          <span class="selector-price" title={priceTooltip(shown())}>
            {shown().label}
          </span>
        )}
      </Show>
      <Show when={props.selected} fallback={<span class="selector-status">{status()}</span>}>
        <Check class="selector-check" size={16} />
      </Show>
    </button>
  )
}

const priceTooltip = (price: AgentModelReferencePrice) =>
  price.status === 'priced'
    ? t('modelReferenceCostTooltip', { multiplier: price.label, anchor: price.anchorModelLabel })
    : t('modelReferenceCostUnavailable')
