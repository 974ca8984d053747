import { Show } from 'solid-js'
import { escapeBidi } from '../lib/escape-bidi.ts'
import { markBidi } from '../ui/mark-bidi.tsx'
import { MessageCopyButton } from './message-copy-button.tsx'
import { MessageTime } from './message-time.tsx'

interface MessageHeadProps {
  author: string
  /** Time of day as shown to the user, such as "14:05". */
  createdAt: string
  createdAtIso?: string
  body: string
  /** Status of the message as shown to the user, such as "Not sent". */
  mark?: string
}

/** Shows the author and time of a message, with a button that copies the message. */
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
