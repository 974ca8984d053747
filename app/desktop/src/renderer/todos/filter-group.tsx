import { createSignal, For } from 'solid-js'
import { toggleFilter } from './rules.ts'
import '../ui/segments.css'

interface FilterGroupProps<Value extends string> {
  label: string
  options: readonly { value: Value; label: string }[]
  isActive: (value: Value) => boolean
  onChoose: (value: Value) => void
}

/** Labelled group of filter buttons for one field. */
export const FilterGroup = <Value extends string>(props: FilterGroupProps<Value>) => (
  <div class="todo-filter">
    <span class="label">{props.label}</span>
    {/* biome-ignore lint/a11y/useSemanticElements: a fieldset takes no part in the grid */}
    <div class="segments" role="group" aria-label={props.label}>
      <For each={props.options}>
        {({ value, label }) => (
          <button type="button" aria-pressed={props.isActive(value)} onClick={() => props.onChoose(value)}>
            {label}
          </button>
        )}
      </For>
    </div>
  </div>
)

/** Filter for several values of one field. If none is selected, all values match. */
export function createValueFilter<Value extends string>(initial: readonly Value[] = []) {
  const [chosen, setChosen] = createSignal(initial)
  return {
    chosen,
    clear: () => void setChosen([]),
    /** Props for the `FilterGroup` of this filter. */
    group: {
      isActive: (value: Value | 'all') => (value === 'all' ? !chosen().length : chosen().includes(value)),
      onChoose: (value: Value | 'all') => void setChosen((selected) => toggleFilter(selected, value)),
    },
  }
}
