import { For, type JSX } from 'solid-js'
import { MarkdownMessage } from './markdown-message.tsx'
import { MessageCopyButton } from './message-copy-button.tsx'
import type { TaskTimelineItem } from './timeline.ts'

export interface TaskConversationProps {
  /** Empty for none. */
  taskId: string
  /** The oldest first. */
  messages: readonly TaskTimelineItem[]
  loadingOlderMessages: boolean
  hasOlderMessages: boolean
  onLoadOlderMessages: () => void
  /** After the last message. */
  setupProgress?: JSX.Element
}

export function TaskConversation(props: TaskConversationProps) {
  return (
    <div class="task-conversation" style={{ overflow: 'auto' }}>
      <For each={props.messages}>
        {(item) => (
          <article>
            <header>
              {item.author} {item.createdAt} <MessageCopyButton text={item.body} />
            </header>
            <MarkdownMessage content={item.body} />
          </article>
        )}
      </For>
      {props.setupProgress}
    </div>
  )
}
