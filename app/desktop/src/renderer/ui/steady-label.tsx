import { For } from 'solid-js'
import './steady-label.css'

/** A label with changing text that is always as wide as the widest of its texts. So it does not move the elements
 * beside it when the text changes. */
export function SteadyLabel(props: { texts: string[]; shown: string }) {
  return (
    <span class="steady-label">
      <span>{props.shown}</span>
      <For each={props.texts}>{(text) => <span aria-hidden="true">{text}</span>}</For>
    </span>
  )
}
