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
  /** For messages that need an immediate reaction. */
  isAlert?: boolean
  class?: string
  children: JSX.Element
}

/** A modal box that keeps the focus until it closes: by Escape, by its own controls, or by a press outside. A press
 * outside does not close it once the user has typed into a form in it. An element with `data-autofocus` is focused
 * first. */
export function Dialog(props: DialogProps) {
  return (
    <Show when={props.open}>
      <OpenDialog {...props} />
    </Show>
  )
}

/** Open dialogs, the newest last. Only the newest keeps the focus, since a question may open above a dialog. */
const openDialogs: HTMLElement[] = []

// Not a native modal dialog, which would make pickers at the end of the document inert.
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
        // Ignore the second press of a double click: the first one has opened the dialog.
        if (event.detail > 1) return event.preventDefault()
        const isTyped = typedIn?.isConnected
        if (!isTyped) props.onClose()
        // Otherwise the press would take the focus from the form, or from the element that has just got it back.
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
