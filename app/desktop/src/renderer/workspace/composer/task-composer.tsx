import type { PastedImage } from '@quillmere/domain/shell-records'
import ArrowUp from 'lucide-solid/icons/arrow-up'
import ListPlus from 'lucide-solid/icons/list-plus'
import Paperclip from 'lucide-solid/icons/paperclip'
import Square from 'lucide-solid/icons/square'
import { type JSX, Show } from 'solid-js'
import type { TaskAgentStatus } from '../../conversation/agent-session.ts'
import { treeWorkOf } from '../../lib/work.ts'
import { t } from '../../text/t.ts'
import { canSendTaskQueueRequestNow, type QueuedRequestPreview } from '../../turns/queue-rules.ts'
import type { ComposerAttachment, TaskTurnPhase } from '../../turns/records.ts'
import { goOnWriting, PromptBox } from '../../ui/prompt-box.tsx'
import { ComposerAttachments } from './attachments.tsx'
import { createDraft } from './draft.ts'
import { createImageInput } from './images.ts'
import { QueuedRequests } from './queued-requests.tsx'
import type { SavedPicture } from './save-picture.ts'
import '../../ui/composer.css'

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
  queueWaitsForUser: boolean
  hasGitOperationConflict: boolean
  queuedRequests: readonly QueuedRequestPreview[]
  onInput: (taskId: string, text: string) => void
  onSavePicture: (image: PastedImage, taskId: string) => Promise<SavedPicture>
  onAddAttachment: (attachment: ComposerAttachment) => void
  onAttachmentError: (error: string) => void
  onRemoveAttachment: (attachmentId: string) => void
  onRemoveQueuedRequest: (requestId: string) => void
  onSendQueuedRequest: (requestId: string) => void
  onSend: (text: string, latePictures?: Promise<readonly SavedPicture[]>) => void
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
    savePicture: (image, taskId) => props.onSavePicture(image, taskId),
    onAdd: (attachment) => props.onAddAttachment(attachment),
    onAttachmentError: (error) => props.onAttachmentError(error),
  })
  const blocked = () => props.readOnly || !props.ready || props.gitBusy
  const canSendNow = () => draft.text().trim() !== '' || props.attachments.length > 0
  const queues = () => props.working || props.queuedRequests.length > 0

  let composer!: HTMLElement
  const writeOn = () => goOnWriting(composer)

  function send(): void {
    const late = images.takeUnderway()
    draft.flush()
    writeOn()
    props.onSend(draft.text(), late)
  }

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

/** Whoever keeps the agent from the worktree. */
function workerName(taskId: string): string | undefined {
  const work = treeWorkOf(taskId)
  return work && ((work.kind === 'git' && work.operation?.title) || t('workspaceSetup'))
}

function placeholder({ taskId, readOnly, hasGitOperationConflict, ready }: TaskComposerProps): string {
  if (readOnly) return t('taskReadOnlyPlaceholder')
  const name = workerName(taskId)
  if (name) return t('workInWorktree', { name })
  if (hasGitOperationConflict) return t('resolveGitConflictPlaceholder')
  return t(ready ? 'askAgentPlaceholder' : 'setupWorkspacePlaceholder')
}

function StatusLabel(props: TaskComposerProps) {
  const status = () => {
    if (props.taskTurnPhase === 'stalled') return 'stalled'
    return props.validatingWorkspace ? 'validating' : props.agentStatus
  }
  const text = () => {
    const name = props.queuedRequests.length > 0 && workerName(props.taskId)
    return name ? t('waitsForWork', { name }) : statusText(status())
  }
  return (
    <>
      <span class={`composer-status ${status()}`} role="status" title={text()}>
        {text()}
      </span>
      <Show when={props.queuedRequests.length}>
        {(count) => (
          <span class="composer-note">
            {t(props.queueWaitsForUser ? 'queuedRequestsWaitForUser' : 'queuedRequestCount', {
              count: count(),
            })}
          </span>
        )}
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
