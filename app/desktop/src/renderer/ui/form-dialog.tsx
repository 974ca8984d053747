import X from 'lucide-solid/icons/x'
import { createUniqueId, type JSX, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { Dialog } from './dialog.tsx'
import { SteadyLabel } from './steady-label.tsx'
import './form-dialog.css'

interface FormDialogProps {
  title: string
  /** Empty for none. */
  error: string
  submitting: boolean
  onClose: () => void
  onSubmit: () => void
  class?: string
  children: JSX.Element
}

/** An open dialog with fields that are saved together. While it saves only its own buttons close it: what the user
 * typed is still needed if that fails. */
export function FormDialog(props: FormDialogProps) {
  const titleId = createUniqueId()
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
        novalidate
        onSubmit={(event) => {
          event.preventDefault()
          if (!props.submitting) props.onSubmit()
        }}
      >
        <header>
          <h2 id={titleId}>{props.title}</h2>
          <button
            type="button"
            class="icon-button"
            aria-label={t('cancel')}
            title={t('cancel')}
            onClick={() => props.onClose()}
          >
            <X size={16} />
          </button>
        </header>
        <div class="form-dialog-body">{props.children}</div>
        <footer>
          <Show when={props.error}>
            <p class="message error selectable" role="alert">
              {props.error}
            </p>
          </Show>
          <button type="button" class="button" onClick={() => props.onClose()}>
            {t('cancel')}
          </button>
          <button
            type="submit"
            class="button main"
            aria-busy={props.submitting}
            aria-disabled={props.submitting}
          >
            <SteadyLabel texts={[t('save'), t('saving')]} shown={t(props.submitting ? 'saving' : 'save')} />
          </button>
        </footer>
      </form>
    </Dialog>
  )
}
