import type { PastedImage } from '@quillmere/domain/shell-records'
import ArrowUp from 'lucide-solid/icons/arrow-up'
import ListPlus from 'lucide-solid/icons/list-plus'
import Paperclip from 'lucide-solid/icons/paperclip'
import Square from 'lucide-solid/icons/square'
import { For, type JSX, Show } from 'solid-js'
import { canSendTaskQueueRequestNow, type QueuedRequestPreview } from '../../app/turns/queue-rules.ts'
import type { ComposerAttachment, TaskTurnPhase } from '../../app/turns/records.ts'
import type { TaskAgentStatus } from '../../conversation/agent-session.ts'
import { AttachmentThumb } from '../../conversation/attachments.tsx'
import { t } from '../../text/t.ts'
import { createDraft } from './draft.ts'
import { createImageInput } from './images.ts'
import { QueuedRequests } from './queued-requests.tsx'
import './task-composer.css'

export interface TaskComposerProps {
  taskId: string
  /** The task's saved draft. */
  text: string
  /** Changes when the draft was thrown away. */
  resetKey: number
  attachments: readonly ComposerAttachment[]
  attachmentError: string
  agentStatus: TaskAgentStatus
  taskTurnPhase?: TaskTurnPhase
  chatSavedVisible: boolean
  readOnly: boolean
  /** The task has a worktree that an agent can work in. */
  ready: boolean
  gitBusy: boolean
  validatingWorkspace: boolean
  working: boolean
  queueSendPending: boolean
  hasGitOperationConflict: boolean
  queuedRequests: readonly QueuedRequestPreview[]
  onInput: (taskId: string, text: string) => void
  onAddImage: (image: PastedImage) => Promise<void>
  onAttachmentError: (error: string) => void
  onRemoveAttachment: (attachmentId: string) => void
  onRemoveQueuedRequest: (requestId: string) => void
  onSendQueuedRequest: (requestId: string) => void
  onSend: (text: string) => void
  onStop: () => void
  toolbarControls: JSX.Element
}

const IME_COMPOSITION_END_GUARD_MS = 30

/** Where the user writes to the task's agent. */
export function TaskComposer(props: TaskComposerProps) {
  const draft = createDraft({
    taskId: () => props.taskId,
    saved: () => props.text,
    resetKey: () => props.resetKey,
    save: (taskId, text) => props.onInput(taskId, text),
  })
  const images = createImageInput({
    taskId: () => props.taskId,
    attachmentCount: () => props.attachments.length,
    onAddImage: (image) => props.onAddImage(image),
    onAttachmentError: (error) => props.onAttachmentError(error),
  })
  const blocked = () => props.readOnly || !props.ready || props.gitBusy
  const canSendNow = () => draft.text().trim() !== '' || props.attachments.length > 0
  const queues = () => props.working || props.queuedRequests.length > 0

  function send(): void {
    draft.flush()
    props.onSend(draft.text())
  }

  return (
    <section class="task-composer" classList={{ disabled: !props.ready || props.gitBusy }}>
      <Show when={props.attachments.length > 0 || props.attachmentError}>
        <ComposerAttachments {...props} />
      </Show>
      <PromptBox
        text={draft.text()}
        placeholder={placeholder(props)}
        disabled={blocked()}
        onType={draft.type}
        onPaste={images.paste}
        onSend={send}
      />
      <Show when={props.queuedRequests.length > 0}>
        <QueuedRequests
          requests={props.queuedRequests}
          canSendNow={canSendTaskQueueRequestNow({
            working: props.working,
            dispatching: props.queueSendPending,
            readOnly: props.readOnly,
            ready: props.ready,
            gitBusy: props.gitBusy,
          })}
          onSend={props.onSendQueuedRequest}
          onRemove={props.onRemoveQueuedRequest}
        />
      </Show>
      <div class="composer-toolbar">
        <StatusLabel {...props} />
        <button
          type="button"
          class="icon-button"
          title={t('attachFiles')}
          aria-label={t('attachFiles')}
          disabled={blocked() || images.picking()}
          onClick={() => void images.pick()}
        >
          <Paperclip size={16} />
        </button>
        {props.toolbarControls}
        <button
          type="button"
          class="button main send"
          classList={{ queueing: queues() }}
          disabled={blocked() || !canSendNow()}
          onClick={send}
        >
          {queues() ? <ListPlus size={14} /> : <ArrowUp size={14} />}
          {t(queues() ? 'queueRequest' : 'send')}
        </button>
        <Show when={props.working}>
          <button type="button" class="button stop" onClick={() => props.onStop()}>
            <Square size={12} />
            {t('stop')}
          </button>
        </Show>
      </div>
    </section>
  )
}

function placeholder({ readOnly, hasGitOperationConflict, ready }: TaskComposerProps): string {
  if (readOnly) return t('taskReadOnlyPlaceholder')
  if (hasGitOperationConflict) return t('resolveGitConflictPlaceholder')
  return t(ready ? 'askAgentPlaceholder' : 'setupWorkspacePlaceholder')
}

interface PromptBoxProps {
  /** Names the box. */
  label?: string
  text: string
  placeholder: string
  disabled: boolean
  onType: (text: string) => void
  onPaste: (event: ClipboardEvent) => void
  onSend: () => void
}

/** Enter sends; with Shift it breaks the line. While an input method composes, Enter belongs to it. */
export function PromptBox(props: PromptBoxProps) {
  let composing = false
  let composedAt = Number.NEGATIVE_INFINITY
  const isComposing = (event: KeyboardEvent) =>
    event.isComposing ||
    composing ||
    event.keyCode === 229 ||
    performance.now() - composedAt < IME_COMPOSITION_END_GUARD_MS
  return (
    <textarea
      rows="1"
      aria-label={props.label ?? t('askAgentPlaceholder')}
      value={props.text}
      placeholder={props.placeholder}
      disabled={props.disabled}
      onInput={(event) => props.onType(event.currentTarget.value)}
      onCompositionStart={() => {
        composing = true
      }}
      onCompositionEnd={() => {
        composing = false
        composedAt = performance.now()
      }}
      onPaste={(event) => props.onPaste(event)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
        event.preventDefault()
        props.onSend()
      }}
    />
  )
}

type AttachmentsProps = Pick<TaskComposerProps, 'attachments' | 'attachmentError' | 'onRemoveAttachment'>

export const ComposerAttachments = (props: AttachmentsProps) => (
  <section class="composer-attachments" aria-label={t('composerAttachments')}>
    <For each={props.attachments}>
      {(attachment) => (
        <AttachmentThumb
          attachment={attachment}
          previewDataUrl={attachment.previewDataUrl}
          removable
          onRemove={() => props.onRemoveAttachment(attachment.id)}
        />
      )}
    </For>
    <Show when={props.attachmentError}>
      <p class="message error" role="alert">
        {props.attachmentError}
      </p>
    </Show>
  </section>
)

function StatusLabel(props: TaskComposerProps) {
  const status = () => {
    if (props.taskTurnPhase === 'stalled') return 'stalled'
    return props.validatingWorkspace ? 'validating' : props.agentStatus
  }
  return (
    <>
      <span class={`composer-status ${status()}`} role="status" title={statusText(status())}>
        {statusText(status())}
      </span>
      <Show when={props.queuedRequests.length}>
        {(count) => <span class="composer-note">{t('queuedRequestCount', { count: count() })}</span>}
      </Show>
      <span class="composer-spacer" />
      <Show when={props.chatSavedVisible}>
        <span class="composer-note">{t('saved')}</span>
      </Show>
    </>
  )
}

function statusText(status: TaskAgentStatus | 'stalled' | 'validating'): string {
  switch (status) {
    case 'stalled':
      return t('agentResponseStalled')
    case 'validating':
    case 'working':
    case 'connected':
      return t(status)
    default:
      return t('idle')
  }
}
