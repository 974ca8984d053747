import X from 'lucide-solid/icons/x'
import { type JSX, onCleanup, onMount } from 'solid-js'
import { useEscapeClose } from '../../ui/escape.ts'
import { keepFocus } from '../../ui/focus.ts'
import './floating-card.css'

interface FloatingCardProps {
  /** Name of the card for screen readers. */
  label: string
  title: string
  closeLabel: string
  /** True while an operation that was started in the card is running. Escape does not close the card then. */
  busy: boolean
  onClose: () => void
  children: JSX.Element
}

/** Dialog that floats over the task screen. Unlike in a modal dialog, the rest of the page can still be used. */
export function FloatingCard(props: FloatingCardProps) {
  let card!: HTMLDivElement
  useEscapeClose(
    () => !props.busy,
    () => props.onClose(),
  )
  const restoreFocus = keepFocus()
  onMount(() => card.focus())
  onCleanup(restoreFocus)
  return (
    <div ref={card} class="floating-card" role="dialog" aria-label={props.label} tabindex="-1">
      <header>
        <h2>{props.title}</h2>
        <button
          type="button"
          class="icon-button"
          title={props.closeLabel}
          aria-label={props.closeLabel}
          disabled={props.busy}
          onClick={() => props.onClose()}
        >
          <X size={15} />
        </button>
      </header>
      {props.children}
    </div>
  )
}
