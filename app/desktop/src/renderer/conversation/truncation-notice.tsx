import type { TruncationReason } from '@quillmere/domain/agent-turn'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import './truncation-notice.css'

/** Note below an answer that the model service has cut off, with the reason. */
export const TruncationNotice = (props: { reason?: TruncationReason }) => (
  <Show when={props.reason}>
    {(reason) => (
      <p class="truncation-notice">
        {t(reason() === 'filter' ? 'answerTruncatedByFilter' : 'answerTruncatedByLength')}
      </p>
    )}
  </Show>
)
