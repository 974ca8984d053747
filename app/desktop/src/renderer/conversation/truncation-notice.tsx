import type { TruncationReason } from '@quillmere/domain/agent-turn'
import { Show } from 'solid-js'
import { t } from '../text/t.ts'
import './truncation-notice.css'

/** Says below an answer that the model service ended it early. */
export const TruncationNotice = (props: { reason?: TruncationReason }) => (
  <Show when={props.reason}>
    {(reason) => (
      <p class="truncation-notice">
        {t(reason() === 'filter' ? 'answerTruncatedByFilter' : 'answerTruncatedByLength')}
      </p>
    )}
  </Show>
)
