import { type JSX, Show } from 'solid-js'
import { useEscapeClose } from '../../ui/escape.ts'
import './preview.css'

interface PreviewProps {
  /** The path of what is shown. */
  path: string
  actions?: JSX.Element
  /** One line about it. */
  meta?: JSX.Element
  onClose: () => void
  children: JSX.Element
}

/** A file beside the list that it was chosen from. */
export function Preview(props: PreviewProps) {
  useEscapeClose(
    () => true,
    () => props.onClose(),
  )
  return (
    <section class="preview-panel" aria-label={props.path}>
      <header>
        <h2 class="cut selectable" title={props.path}>
          {props.path}
        </h2>
        {props.actions}
        <button type="button" class="button quiet" onClick={() => props.onClose()}>
          Close
        </button>
      </header>
      <Show when={props.meta}>
        <p class="preview-meta">{props.meta}</p>
      </Show>
      {props.children}
    </section>
  )
}

/** In place of the file. */
export const PreviewNote = (props: { children: string }) => (
  <p class="preview-note" role="status">
    {props.children}
  </p>
)
