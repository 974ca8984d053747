import X from 'lucide-solid/icons/x'
import { createUniqueId, type JSX, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Dialog } from './dialog.tsx'
import { SteadyLabel } from './steady-label.tsx'
import './form-dialog.css'

interface FormDialogProps {
  title: string
  /** Stands above the title: what the dialog is about. */
  subject?: string
  /** Of the cross; "Cancel" unless told otherwise. */
  closeLabel?: string
  /** Empty for none. */
  error: string
  submitting: boolean
  /** What the main button says; "Save" unless told otherwise. */
  saveLabel?: string
  saveIcon?: JSX.Element
  /** Nothing can be saved yet. */
  saveDisabled?: boolean
  /** A save that has begun cannot be left, not even by the buttons. */
  waitsForSave?: boolean
  onClose: () => void
  onSubmit: () => void
  class?: string
  /** Stands over the fields. */
  cover?: JSX.Element
  children: JSX.Element
}

/** An open dialog with fields that are saved together. While it saves only its own buttons close it: what the user
 * typed is still needed if that fails. */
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
          // The field that refuses its value may have been scrolled out of sight.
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
          // What is said from now on takes its room from the fields: the button stays under the pointer. The field that
          // is left may say something before the press has ended.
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
