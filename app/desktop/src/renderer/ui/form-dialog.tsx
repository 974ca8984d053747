import X from 'lucide-solid/icons/x'
import { createUniqueId, type JSX, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Dialog } from './dialog.tsx'
import { SteadyLabel } from './steady-label.tsx'
import './form-dialog.css'

interface FormDialogProps {
  title: string
  /** Shown above the title: what the dialog is about. */
  subject?: string
  /** Label of the button with the cross. Defaults to "Cancel". */
  closeLabel?: string
  /** Empty if there is no error. */
  error: string
  submitting: boolean
  /** Label of the main button. Defaults to "Save". */
  saveLabel?: string
  saveIcon?: JSX.Element
  /** Disables the main button. */
  saveDisabled?: boolean
  /** The dialog cannot be closed while it is saving, not even by its buttons. */
  waitsForSave?: boolean
  onClose: () => void
  onSubmit: () => void
  class?: string
  /** Shown over the fields. */
  cover?: JSX.Element
  children: JSX.Element
}

/** An open dialog whose fields are saved together. While it is saving, only its own buttons close it, because the typed
 * text is still needed if saving fails. */
export function FormDialog(props: FormDialogProps) {
  let form!: HTMLFormElement
  const titleId = createUniqueId()
  const saveLabel = () => props.saveLabel ?? t('save')
  const closeLabel = () => props.closeLabel ?? t('cancel')
  const isHeld = () => props.submitting && props.waitsForSave
  const leave = () => {
    if (!isHeld()) props.onClose()
  }
  return (
    <Dialog
      open
      labelledBy={titleId}
      class={`form-dialog ${props.class ?? ''}`}
      onClose={() => {
        if (!props.submitting) props.onClose()
      }}
    >
      <form
        ref={form}
        novalidate
        onInput={() => {
          form.style.height = ''
        }}
        onSubmit={(event) => {
          event.preventDefault()
          if (props.submitting || props.saveDisabled) return
          props.onSubmit()
          // The field with the error may have been scrolled out of view.
          const refusal = event.currentTarget.querySelector('.form-dialog-body [role=alert]')
          refusal?.parentElement?.scrollIntoView({ block: 'nearest' })
        }}
      >
        <header class="dialog-head">
          <div>
            <Show when={props.subject}>
              <p class="message cut">{props.subject}</p>
            </Show>
            <h2 id={titleId}>{props.title}</h2>
          </div>
          <button
            type="button"
            class="icon-button"
            aria-label={closeLabel()}
            title={closeLabel()}
            aria-disabled={isHeld()}
            onClick={leave}
          >
            <X size={16} />
          </button>
        </header>
        <div class="form-dialog-body">{props.children}</div>
        {props.cover}
        <footer
          class="dialog-foot"
          // Fix the height of the form, so that a new message takes its space from the fields and the button stays
          // under the pointer. A field may show a message when it loses the focus, before the press has ended.
          onPointerDown={() => {
            form.style.height = `${form.getBoundingClientRect().height}px`
          }}
        >
          <Show when={props.error}>
            <p class="message error selectable" role="alert">
              {props.error}
            </p>
          </Show>
          <button type="button" class="button" aria-disabled={isHeld()} onClick={leave}>
            {t('cancel')}
          </button>
          <button
            type="submit"
            class="button main"
            aria-busy={props.submitting}
            aria-disabled={props.submitting || props.saveDisabled}
          >
            {props.saveIcon}
            <SteadyLabel
              texts={[saveLabel(), t('saving')]}
              shown={props.submitting ? t('saving') : saveLabel()}
            />
          </button>
        </footer>
      </form>
    </Dialog>
  )
}
