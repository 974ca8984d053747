import { type JSX, onCleanup, onMount, Show } from 'solid-js'
import { escapeBidi } from '../../lib/escape-bidi.ts'
import { t } from '../../text/t.ts'
import { useEscapeClose } from '../../ui/escape.ts'
import { keepFocus } from '../../ui/focus.ts'
import { FilePath } from './file-path.tsx'
import './preview.css'

interface PreviewProps {
  path: string
  actions?: JSX.Element
  /** Details below the path, such as the size. */
  meta?: JSX.Element
  onClose: () => void
  children: JSX.Element
}

/**
 * Frame around the preview of a file. The preview opens beside the list in which the user has selected the file or, in
 * a narrow window, over it.
 */
export function Preview(props: PreviewProps) {
  let panel!: HTMLElement
  useEscapeClose(
    () => true,
    () => props.onClose(),
  )
  const restoreFocus = keepFocus()
  onMount(() => {
    // Take the focus only if the preview covers the list. Otherwise the list keeps the focus, so that the user can go
    // to the next file with the arrow keys.
    if (covers(panel, document.activeElement)) panel.focus()
  })
  onCleanup(() => {
    if (panel.contains(document.activeElement)) queueMicrotask(restoreFocus)
  })
  return (
    <section ref={panel} class="pane preview-panel" aria-label={props.path} tabindex="-1">
      <header class="bar">
        <h2 class="selectable" title={escapeBidi(props.path)}>
          <FilePath path={props.path} />
        </h2>
        {props.actions}
        <button type="button" class="button quiet" onClick={() => props.onClose()}>
          {t('close')}
        </button>
      </header>
      <Show when={props.meta}>
        <p class="preview-meta">{props.meta}</p>
      </Show>
      {props.children}
    </section>
  )
}

function covers(panel: Element, element: Element | null): boolean {
  if (!element) return false
  const { left, top, width, height } = element.getBoundingClientRect()
  return panel.contains(document.elementFromPoint(left + width / 2, top + height / 2))
}

/** Message that is shown instead of the file's content, for example while it is loading. */
export const PreviewNote = (props: { children: string }) => (
  <p class="preview-note" role="status">
    {props.children}
  </p>
)
