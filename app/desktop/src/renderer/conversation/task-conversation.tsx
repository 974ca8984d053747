import type { JSX } from 'solid-js'
import { MessageList, type MessageListControls } from './message-list.tsx'
import { TaskTimelineEntry } from './task-message.tsx'
import type { TaskTimelineItem } from './timeline.ts'

interface TaskConversationProps {
  /** ID of the shown task. Empty if no task is shown. */
  taskId: string
  /** The messages, oldest first. */
  messages: readonly TaskTimelineItem[]
  loadingOlderMessages: boolean
  hasOlderMessages: boolean
  onLoadOlderMessages: () => void
  /** Shown below the last message. */
  setupProgress?: JSX.Element
  turnProgress?: JSX.Element
  onOpenDiff?: (path: string) => void
  ref?: (list: MessageListControls) => void
}

export function TaskConversation(props: TaskConversationProps) {
  return (
    <MessageList
      ref={props.ref}
      conversationId={props.taskId}
      messages={props.messages}
      loadingOlder={props.loadingOlderMessages}
      hasOlder={props.hasOlderMessages}
      loadingOlderText="Loading earlier messages..."
      onLoadOlder={() => props.onLoadOlderMessages()}
      end={props.setupProgress}
      foot={props.turnProgress}
    >
      {(item) => <TaskTimelineEntry item={item()} onOpenDiff={props.onOpenDiff} />}
    </MessageList>
  )
}
