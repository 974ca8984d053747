import { createEffect } from 'solid-js'
import { t } from '../text/t.ts'
import { requestedAt, setRequestedAt } from './composer-focus.ts'
import './composer.css'

const IME_COMPOSITION_END_GUARD_MS = 30

interface PromptBoxProps {
  /** Accessible name of the text box. */
  label?: string
  text: string
  placeholder: string
  disabled: boolean
  onType: (text: string) => void
  onPaste?: (event: ClipboardEvent) => void
  /** Called when the user drops files on the text box. */
  onDrop?: (event: DragEvent) => void
  onSend: () => void
}

/** The text box for a prompt. Enter sends the prompt, and Shift+Enter starts a new line. While an input method is
 * composing a character, Enter only confirms that character. */
export function PromptBox(props: PromptBoxProps) {
  let box!: HTMLTextAreaElement
  let composing = false
  let composedAt = Number.NEGATIVE_INFINITY
  const isComposing = (event: KeyboardEvent) =>
    event.isComposing ||
    composing ||
    event.keyCode === 229 ||
    performance.now() - composedAt < IME_COMPOSITION_END_GUARD_MS
  createEffect(() => {
    const at = requestedAt()
    if (!at || props.disabled) return
    setRequestedAt(null)
    if (document.activeElement === at) box.focus()
  })
  return (
    <textarea
      ref={box}
      rows="1"
      aria-label={props.label ?? t('askAgentPlaceholder')}
      value={props.text}
      placeholder={props.placeholder}
      disabled={props.disabled}
      onInput={(event) => props.onType(event.currentTarget.value)}
      onCompositionStart={() => {
        composing = true
      }}
      onCompositionEnd={() => {
        composing = false
        composedAt = performance.now()
      }}
      onPaste={(event) => props.onPaste?.(event)}
      onDragOver={(event) => {
        if (props.onDrop && event.dataTransfer?.types.includes('Files')) event.preventDefault()
      }}
      onDrop={(event) => props.onDrop?.(event)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
        event.preventDefault()
        props.onSend()
      }}
    />
  )
}

/** Focuses the composer's text box after the user has pressed a button in the composer. The button may disappear when
 * its action is done, and the focus would be lost. If the user has focused something outside the composer meanwhile,
 * the focus stays there. */
export function focusPromptBox(composer: HTMLElement): void {
  const at = document.activeElement
  if (at === document.body || composer.contains(at)) composer.querySelector('textarea')?.focus()
}
