import ChevronDown from 'lucide-solid/icons/chevron-down'
import ListFilter from 'lucide-solid/icons/list-filter'
import { createSignal, createUniqueId, type JSX, Show } from 'solid-js'
import './folded-filters.css'

interface FoldedFiltersProps {
  /** Text of the button that shows and hides the filters. */
  label: string
  /** Accessible name of the panel that the button opens. */
  panelLabel: string
  activeCount: number
  toggleTitle?: (expanded: boolean) => string
  countTitle?: string
  children: JSX.Element
}

/** Filters of a list, hidden until the user opens them. */
export function FoldedFilters(props: FoldedFiltersProps) {
  const panelId = createUniqueId()
  const [expanded, setExpanded] = createSignal(false)
  return (
    <div class="folded-filters">
      <button
        type="button"
        class="line filter-toggle"
        classList={{ active: props.activeCount > 0 }}
        aria-expanded={expanded()}
        aria-controls={panelId}
        title={props.toggleTitle?.(expanded())}
        onClick={() => setExpanded(!expanded())}
      >
        <ListFilter size={14} />
        {props.label}
        <Show when={props.activeCount}>
          <span class="count" title={props.countTitle}>
            {props.activeCount}
          </span>
        </Show>
        <ChevronDown size={14} class="chevron" />
      </button>
      <section id={panelId} class="filter-panel" aria-label={props.panelLabel} inert={!expanded()}>
        <div>{props.children}</div>
      </section>
    </div>
  )
}
