import ArrowUp from 'lucide-solid/icons/arrow-up'
import X from 'lucide-solid/icons/x'
import { Index, Show } from 'solid-js'
import { t } from '../../text/t.ts'
import type { QueuedRequestPreview } from '../../turns/queue-rules.ts'

interface QueuedRequestsProps {
  requests: readonly QueuedRequestPreview[]
  canSendNow?: boolean
  /** Sends a queued prompt now. Undefined if the prompts are sent automatically. */
  onSend?: (requestId: string) => void
  onRemove: (requestId: string) => void
}

/** Lists the queued prompts in the order in which they will be sent. */
export const QueuedRequests = (props: QueuedRequestsProps) => (
  <ol class="queued-requests" aria-label={t('queuedRequests')}>
    <Index each={props.requests}>
      {(request, index) => (
        <li>
          <span class="queue-position">
            <span class="hidden-text">Queued request </span>
            {index + 1}
          </span>
          <span class="cut" title={request().summary}>
            {request().summary}
          </span>
          <Show when={request().attachmentCount}>
            {(count) => <span class="queue-images">+{count()} img</span>}
          </Show>
          <Show when={props.onSend}>
            <button
              type="button"
              class="icon-button small"
              title={t('sendQueuedRequestNow')}
              aria-label={t('sendQueuedRequestNow')}
              disabled={!props.canSendNow}
              onClick={() => props.onSend?.(request().id)}
            >
              <ArrowUp size={14} />
            </button>
          </Show>
          <button
            type="button"
            class="icon-button small"
            title={t('removeQueuedRequest')}
            aria-label={t('removeQueuedRequest')}
            onClick={() => props.onRemove(request().id)}
          >
            <X size={14} />
          </button>
        </li>
      )}
    </Index>
  </ol>
)
