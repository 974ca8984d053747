import { For } from 'solid-js'
import './steady-label.css'

/** A label that does not move its surroundings when it changes: it is always as wide as the widest of its texts. */
export function SteadyLabel(props: { texts: string[]; shown: string }) {
  return (
    <span class="steady-label">
      <span>{props.shown}</span>
      <For each={props.texts}>{(text) => <span aria-hidden="true">{text}</span>}</For>
    </span>
  )
}
