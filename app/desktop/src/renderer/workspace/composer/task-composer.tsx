import type { PastedImage } from '@quillmere/domain/shell-records'
import ArrowUp from 'lucide-solid/icons/arrow-up'
import ListPlus from 'lucide-solid/icons/list-plus'
import Paperclip from 'lucide-solid/icons/paperclip'
import Square from 'lucide-solid/icons/square'
import { type JSX, Show } from 'solid-js'
import { canSendTaskQueueRequestNow, type QueuedRequestPreview } from '../../app/turns/queue-rules.ts'
import type { ComposerAttachment, TaskTurnPhase } from '../../app/turns/records.ts'
import type { TaskAgentStatus } from '../../conversation/agent-session.ts'
import { t } from '../../text/t.ts'
import { ComposerAttachments } from './attachments.tsx'
import { createDraft } from './draft.ts'
import { createImageInput } from './images.ts'
import { goOnWriting, PromptBox } from './prompt-box.tsx'
import { QueuedRequests } from './queued-requests.tsx'
import './composer.css'

interface TaskComposerProps {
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

  let composer!: HTMLElement
  const writeOn = () => goOnWriting(composer)

  const send = () =>
    void images.send(() => {
      draft.flush()
      writeOn()
      props.onSend(draft.text())
    })

  return (
    <section ref={composer} class="task-composer" classList={{ disabled: !props.ready || props.gitBusy }}>
      <Show when={props.attachments.length > 0 || props.attachmentError}>
        <ComposerAttachments
          {...props}
          onRemoveAttachment={(id) => {
            props.onRemoveAttachment(id)
            writeOn()
          }}
        />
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
          onRemove={(id) => {
            props.onRemoveQueuedRequest(id)
            if (!props.queuedRequests.length) writeOn()
          }}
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
          onClick={() => void images.pick().then(writeOn)}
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
          <button
            type="button"
            class="button stop"
            onClick={() => {
              props.onStop()
              writeOn()
            }}
          >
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
      <span class="composer-spacer">
        <Show when={props.chatSavedVisible}>
          <span class="composer-note">{t('saved')}</span>
        </Show>
      </span>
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
