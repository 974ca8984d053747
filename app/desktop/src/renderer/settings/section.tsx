import { For, type JSX, Show } from 'solid-js'
import type { TextKey } from '../text/keys.ts'
import { t } from '../text/t.ts'
import type { Notice } from './actions.ts'

/** One page of the settings under its title. */
export const Section = (props: { title: TextKey; children: JSX.Element }) => (
  <section class="settings-section" aria-labelledby="settings-section-title">
    <h3 id="settings-section-title">{t(props.title)}</h3>
    {props.children}
  </section>
)

/** The buttons of a section, and what came of the last one that was pressed. */
export const Actions = (props: { notice?: Notice; children: JSX.Element }) => (
  <div class="settings-actions">
    <Show when={props.notice} keyed>
      {({ text, isError }) => (
        <p class={`message selectable ${isError ? 'error' : 'success'}`} role={isError ? 'alert' : 'status'}>
          {text}
        </p>
      )}
    </Show>
    {props.children}
  </div>
)

interface TabRowProps<Id extends string> {
  label: string
  value: Id
  tabs: readonly { id: Id; label: JSX.Element; ariaLabel?: string }[]
  disabled?: boolean
  onChange: (id: Id) => void
}

export const TabRow = <Id extends string>(props: TabRowProps<Id>) => (
  <div class="segments" role="tablist" aria-label={props.label}>
    <For each={props.tabs}>
      {({ id, label, ariaLabel }) => (
        <button
          type="button"
          role="tab"
          aria-selected={props.value === id}
          aria-label={ariaLabel}
          aria-disabled={props.disabled}
          onClick={() => props.onChange(id)}
        >
          {label}
        </button>
      )}
    </For>
  </div>
)

interface ChoiceRowProps<Value extends string | number> {
  label: string
  value: Value
  choices: readonly Value[]
  class?: string
  children: (choice: Value) => string
  onChange: (choice: Value) => void
}

/** A few values of which one is chosen. */
export const ChoiceRow = <Value extends string | number>(props: ChoiceRowProps<Value>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset takes no part in the row
  <div class={`segments ${props.class ?? ''}`} role="group" aria-label={props.label}>
    <For each={props.choices}>
      {(choice) => (
        <button type="button" aria-pressed={props.value === choice} onClick={() => props.onChange(choice)}>
          {props.children(choice)}
        </button>
      )}
    </For>
  </div>
)
