import X from 'lucide-solid/icons/x'
import { type JSX, onCleanup, onMount } from 'solid-js'
import { useEscapeClose } from '../../ui/escape.ts'
import { keepFocus } from '../../ui/focus.ts'
import './floating-card.css'

interface FloatingCardProps {
  /** Names it, for who does not see it. */
  label: string
  title: string
  closeLabel: string
  /** Something runs that it belongs to. */
  busy: boolean
  onClose: () => void
  children: JSX.Element
}

/** A dialog over the task screen that leaves the rest of the page in reach. */
export function FloatingCard(props: FloatingCardProps) {
  let card!: HTMLDivElement
  useEscapeClose(
    () => !props.busy,
    () => props.onClose(),
  )
  const giveFocusBack = keepFocus()
  onMount(() => card.focus())
  onCleanup(giveFocusBack)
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
