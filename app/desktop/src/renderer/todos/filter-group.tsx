import { createSignal, For } from 'solid-js'
import { toggleFilter } from './rules.ts'
import '../ui/segments.css'

interface FilterGroupProps<Value extends string> {
  label: string
  options: readonly { value: Value; label: string }[]
  isActive: (value: Value) => boolean
  onChoose: (value: Value) => void
}

/** A label and the buttons that filter the todos by one field, such as the priority. */
export const FilterGroup = <Value extends string>(props: FilterGroupProps<Value>) => (
  <div class="todo-filter">
    <span class="label">{props.label}</span>
    {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out by the grid */}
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

/** Creates a filter by one field, in which the user can select several values. If no value is selected, the filter
 * has no effect. */
export function createValueFilter<Value extends string>(initial: readonly Value[] = []) {
  const [chosen, setChosen] = createSignal(initial)
  return {
    chosen,
    clear: () => void setChosen([]),
    /** The state and the click handler for a `FilterGroup` component. */
    group: {
      isActive: (value: Value | 'all') => (value === 'all' ? !chosen().length : chosen().includes(value)),
      onChoose: (value: Value | 'all') => void setChosen((selected) => toggleFilter(selected, value)),
    },
  }
}
