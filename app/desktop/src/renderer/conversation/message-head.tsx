import { Show } from 'solid-js'
import { escapeBidi } from '../lib/escape-bidi.ts'
import { markBidi } from '../ui/mark-bidi.tsx'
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
    <span class="cut" title={escapeBidi(props.author)}>
      {markBidi(props.author)}
    </span>
    <Show when={props.mark}>
      <span class="message-mark">{props.mark}</span>
    </Show>
    <MessageTime {...props} />
    <MessageCopyButton text={props.body} />
  </header>
)
