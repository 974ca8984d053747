import ArrowUp from 'lucide-solid/icons/arrow-up'
import ListPlus from 'lucide-solid/icons/list-plus'
import Paperclip from 'lucide-solid/icons/paperclip'
import Square from 'lucide-solid/icons/square'
import { Show } from 'solid-js'
import { t } from '../../text/t.ts'

export const AttachButton = (props: { disabled: boolean; onPick: () => void }) => (
  <button
    type="button"
    class="icon-button"
    title={t('attachFiles')}
    aria-label={t('attachFiles')}
    disabled={props.disabled}
    onClick={() => props.onPick()}
  >
    <Paperclip size={16} />
  </button>
)

interface SendButtonsProps {
  /** What is sent now waits behind others. */
  queues: boolean
  disabled: boolean
  /** An agent is at work, and can be stopped. */
  working: boolean
  onSend: () => void
  onStop: () => void
}

export const SendButtons = (props: SendButtonsProps) => (
  <>
    <button
      type="button"
      class="button main send"
      classList={{ queueing: props.queues }}
      aria-label={t(props.queues ? 'queueRequest' : 'send')}
      disabled={props.disabled}
      onClick={() => props.onSend()}
    >
      {props.queues ? <ListPlus size={14} /> : <ArrowUp size={14} />}
      <span data-spare="7">{t(props.queues ? 'queueRequest' : 'send')}</span>
    </button>
    <Show when={props.working}>
      <button type="button" class="button stop" aria-label={t('stop')} onClick={() => props.onStop()}>
        <Square size={12} />
        <span data-spare="7">{t('stop')}</span>
      </button>
    </Show>
  </>
)
