import type { PastedImage } from '@quillmere/domain/shell-records'
import type { TaskOperation } from '@quillmere/domain/task-operation'
import { type Accessor, type JSX, Show } from 'solid-js'
import type { TaskAgentStatus } from '../../conversation/agent-session.ts'
import { treeWorkOf } from '../../lib/work.ts'
import { t } from '../../text/t.ts'
import { canSendTaskQueueRequestNow, type QueuedRequestPreview } from '../../turns/queue-rules.ts'
import type { ComposerAttachment, TaskTurnPhase } from '../../turns/records.ts'
import { fitRow } from '../../ui/fit-row.ts'
import { goOnWriting, PromptBox } from '../../ui/prompt-box.tsx'
import { ComposerAttachments } from './attachments.tsx'
import { AttachButton, SendButtons } from './buttons.tsx'
import { createDraft } from './draft.ts'
import { createImageInput } from './images.ts'
import type { ComposerPromptOptions } from './late-pictures.ts'
import { QueuedRequests } from './queued-requests.tsx'
import type { SavedPicture } from './save-picture.ts'
import '../../ui/composer.css'

/** What the user has written and not sent yet, for the shown task. */
export interface TaskDrafts {
  composerText: Accessor<string>
  /** Changes when the draft was thrown away. */
  composerResetKey: Accessor<number>
  composerAttachments: Accessor<readonly ComposerAttachment[]>
  /** Empty for none. */
  composerAttachmentError: Accessor<string>
  setComposerDraft: (taskId: string, text: string) => void
  setComposerAttachmentError: (error: string) => void
  saveComposerPicture: (image: PastedImage, taskId: string) => Promise<SavedPicture>
  addComposerAttachment: (attachment: ComposerAttachment) => void
  removeComposerAttachment: (attachmentId: string) => void
}

/** The way of a task's prompts to its agent. */
export interface TaskPrompts {
  queuedRequestPreviews: (taskId: string) => readonly QueuedRequestPreview[]
  /** One of them is on its way out. */
  isSending: (taskId: string) => boolean
  /** None of them goes out by itself. */
  waitsForUser: (taskId: string) => boolean
  removeQueuedTaskRequest: (taskId: string, requestId: string) => void
  sendQueuedTaskRequestNow: (taskId: string, requestId: string) => void
  sendComposerPrompt: (options: ComposerPromptOptions) => void
  stopActivePrompt: () => void
  appendWorkspaceSetupMessage: (taskId: string, body: string) => void
  upsertTaskOperation: (taskId: string, operation: TaskOperation) => void
}

interface TaskComposerProps {
  taskId: string
  drafts: TaskDrafts
  prompts: TaskPrompts
  agentStatus: TaskAgentStatus
  taskTurnPhase?: TaskTurnPhase
  chatSavedVisible: boolean
  readOnly: boolean
  /** The task has a worktree that an agent can work in. */
  ready: boolean
  gitBusy: boolean
  validatingWorkspace: boolean
  working: boolean
  hasGitOperationConflict: boolean
  onSent: () => void
  toolbarControls: JSX.Element
}

/** Where the user writes to the task's agent. */
export function TaskComposer(props: TaskComposerProps) {
  const { drafts, prompts } = props
  const attachments = drafts.composerAttachments
  const queued = () => prompts.queuedRequestPreviews(props.taskId)
  const draft = createDraft({
    taskId: () => props.taskId,
    saved: drafts.composerText,
    resetKey: drafts.composerResetKey,
    save: drafts.setComposerDraft,
  })
  const images = createImageInput({
    taskId: () => props.taskId,
    attachmentCount: () => attachments().length,
    savePicture: drafts.saveComposerPicture,
    onAdd: drafts.addComposerAttachment,
    onAttachmentError: drafts.setComposerAttachmentError,
  })
  const blocked = () => props.readOnly || !props.ready || props.gitBusy
  const canSendNow = () => draft.text().trim() !== '' || attachments().length > 0
  const queues = () => props.working || queued().length > 0

  let composer!: HTMLElement
  const writeOn = () => goOnWriting(composer)

  function send(): void {
    const late = images.takeUnderway()
    draft.flush()
    writeOn()
    prompts.sendComposerPrompt({ composerText: draft.text(), latePictures: late })
    props.onSent()
  }

  return (
    <section ref={composer} class="task-composer" classList={{ disabled: !props.ready || props.gitBusy }}>
      <Show when={attachments().length > 0 || drafts.composerAttachmentError()}>
        <ComposerAttachments
          attachments={attachments()}
          attachmentError={drafts.composerAttachmentError()}
          onRemoveAttachment={(id) => {
            drafts.removeComposerAttachment(id)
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
      <Show when={queued().length > 0}>
        <QueuedRequests
          requests={queued()}
          canSendNow={canSendTaskQueueRequestNow({
            working: props.working,
            dispatching: prompts.isSending(props.taskId),
            readOnly: props.readOnly,
            ready: props.ready,
            gitBusy: props.gitBusy,
          })}
          onSend={(id) => prompts.sendQueuedTaskRequestNow(props.taskId, id)}
          onRemove={(id) => {
            prompts.removeQueuedTaskRequest(props.taskId, id)
            if (!queued().length) writeOn()
          }}
        />
      </Show>
      <div ref={fitRow} class="composer-toolbar">
        <StatusLabel {...props} />
        <AttachButton disabled={blocked()} onPick={() => void images.pick().then(writeOn)} />
        {props.toolbarControls}
        <SendButtons
          queues={queues()}
          disabled={blocked() || !canSendNow()}
          working={props.working}
          onSend={send}
          onStop={() => {
            prompts.stopActivePrompt()
            writeOn()
          }}
        />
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
  const waiting = () => props.prompts.queuedRequestPreviews(props.taskId).length
  const status = () => {
    if (props.taskTurnPhase === 'stalled') return 'stalled'
    return props.validatingWorkspace ? 'validating' : props.agentStatus
  }
  const waitsFor = () => {
    if (props.prompts.isSending(props.taskId)) return 'queuedRequestsAsk'
    return props.prompts.waitsForUser(props.taskId) ? 'queuedRequestsWaitForUser' : 'queuedRequestCount'
  }
  const text = () => {
    const name = waiting() > 0 && workerName(props.taskId)
    return name ? t('waitsForWork', { name }) : statusText(status())
  }
  return (
    <>
      <span class={`composer-status ${status()}`} role="status" title={text()}>
        <span data-spare="4">{text()}</span>
      </span>
      <Show when={waiting()}>
        {(count) => (
          <span class="composer-note" data-spare="5">
            {t(waitsFor(), { count: count() })}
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
