import { createMemo, Match, Show, Switch } from 'solid-js'
import { MessageAttachments } from './attachments.tsx'
import { GeneratedImagePreviews } from './generated-image-previews.tsx'
import { MarkdownMessage } from './markdown-message.tsx'
import { MessageChangeSummary } from './message-change-summary.tsx'
import { MessageHead } from './message-head.tsx'
import { MessageResponseDuration } from './message-response-duration.tsx'
import { isTaskTimelineItem } from './stored-checks.ts'
import { TaskOperationCard } from './task-operation-card.tsx'
import {
  isTaskChatMessage,
  isTaskNoticeMessage,
  isTaskOperationMessage,
  type TaskChatItem,
  type TaskNoticeItem,
  type TaskOperationItem,
  type TaskTimelineItem,
} from './timeline.ts'
import './message.css'

/** What this version does not know still has its text. */
export function TaskTimelineEntry(props: { item: TaskTimelineItem }) {
  const isKnown = createMemo(() => isTaskTimelineItem(props.item))
  return (
    <Switch>
      <Match when={!isKnown()}>
        <article class="message-card role-system">
          <MessageHead {...props.item} />
          <MarkdownMessage content={props.item.body} />
        </article>
      </Match>
      <Match when={isTaskOperationMessage(props.item)}>
        <TaskOperationCard message={props.item as TaskOperationItem} />
      </Match>
      <Match when={isTaskNoticeMessage(props.item)}>
        <TaskNotice item={props.item as TaskNoticeItem} />
      </Match>
      <Match when={isTaskChatMessage(props.item)}>
        <TaskChatMessage item={props.item as TaskChatItem} />
      </Match>
    </Switch>
  )
}

function TaskNotice(props: { item: TaskNoticeItem }) {
  return (
    <article class={`message-card role-system tone-${props.item.payload.tone}`}>
      <MessageHead {...props.item} author={props.item.payload.title || props.item.author} />
      <MarkdownMessage content={props.item.body} />
    </article>
  )
}

function TaskChatMessage(props: { item: TaskChatItem }) {
  const isAnswer = () => props.item.role === 'assistant'
  return (
    <article class={`message-card role-${props.item.role}`}>
      <MessageHead {...props.item} />
      <MarkdownMessage content={props.item.body} />
      <Show when={isAnswer()}>
        <GeneratedImagePreviews body={props.item.body} />
      </Show>
      <MessageAttachments attachments={props.item.attachments} />
      <Show when={isAnswer() && props.item.changeSummary}>
        {(summary) => <MessageChangeSummary summary={summary()} />}
      </Show>
      <Show when={isAnswer()}>
        <MessageResponseDuration durationMs={props.item.durationMs} />
      </Show>
    </article>
  )
}
