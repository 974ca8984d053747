import { type JSX, onCleanup, onMount, Show } from 'solid-js'
import { useEscapeClose } from './escape.ts'
import { keepFocus, tabStops } from './focus.ts'
import './dialog.css'

interface DialogProps {
  open: boolean
  onClose: () => void
  /** Id of the element that names the dialog. */
  labelledBy: string
  describedBy?: string
  /** For news that cannot wait. */
  isAlert?: boolean
  class?: string
  children: JSX.Element
}

/** A box over the page that keeps the focus until it closes: by Escape, by its own controls, or by a press on what lies
 * around it, as long as that loses nothing that was typed into a form. An element with `data-autofocus` gets the focus
 * first. */
export function Dialog(props: DialogProps) {
  return (
    <Show when={props.open}>
      <OpenDialog {...props} />
    </Show>
  )
}

/** Only the newest keeps the focus: a question may stand over a dialog. */
const openDialogs: HTMLElement[] = []

// No native modal dialog: it would make pickers inert that stand at the end of the document.
function OpenDialog(props: DialogProps) {
  let panel!: HTMLDivElement
  let typedIn: Element | null = null
  useEscapeClose(
    () => true,
    () => props.onClose(),
  )
  const giveFocusBack = keepFocus()
  const keepTabInside = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' || event.defaultPrevented || openDialogs.at(-1) !== panel) return
    const stops = tabStops(panel)
    const at = document.activeElement
    const lost = at === document.body || at === panel
    const edge = event.shiftKey ? stops[0] : stops.at(-1)
    if (!lost && at !== edge) return
    event.preventDefault()
    ;(event.shiftKey ? stops.at(-1) : stops[0])?.focus()
  }
  onMount(() => {
    openDialogs.push(panel)
    document.addEventListener('keydown', keepTabInside)
    const first = panel.querySelector<HTMLElement>('[data-autofocus]') ?? panel
    first.focus()
  })
  onCleanup(() => {
    openDialogs.splice(openDialogs.lastIndexOf(panel), 1)
    document.removeEventListener('keydown', keepTabInside)
    giveFocusBack()
  })
  return (
    <div
      class="backdrop"
      role="presentation"
      on:mousedown={(event) => {
        if (event.target !== event.currentTarget) return
        // That of a double click, whose first press has opened the dialog.
        if (event.detail > 1) return event.preventDefault()
        const isTyped = typedIn?.isConnected
        if (!isTyped) props.onClose()
        // The press would take the focus away from the form, or again from where it has gone back to.
        if (isTyped || !panel.isConnected) event.preventDefault()
      }}
    >
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles have it */}
      <div
        ref={panel}
        class={`dialog ${props.class ?? ''}`}
        role={props.isAlert ? 'alertdialog' : 'dialog'}
        aria-modal="true"
        aria-labelledby={props.labelledBy}
        aria-describedby={props.describedBy}
        tabindex="-1"
        on:input={({ target }) => {
          typedIn = (target as Element).closest('form') ?? typedIn
        }}
      >
        {props.children}
      </div>
    </div>
  )
}
