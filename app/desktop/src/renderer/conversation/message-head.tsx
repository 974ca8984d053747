import { Show } from 'solid-js'
import { exactLabel } from '../lib/exact-label.ts'
import { exactText } from '../ui/exact-text.tsx'
import { MessageCopyButton } from './message-copy-button.tsx'
import { MessageTime } from './message-time.tsx'

interface MessageHeadProps {
  author: string
  /** A time of day for display. */
  createdAt: string
  createdAtIso?: string
  body: string
  /** What became of the message. */
  mark?: string
}

/** Who wrote a message and when, with a button that copies it. */
export const MessageHead = (props: MessageHeadProps) => (
  <header class="message-head">
    <span class="cut" title={exactLabel(props.author)}>
      {exactText(props.author)}
    </span>
    <Show when={props.mark}>
      <span class="message-mark">{props.mark}</span>
    </Show>
    <MessageTime {...props} />
    <MessageCopyButton text={props.body} />
  </header>
)
