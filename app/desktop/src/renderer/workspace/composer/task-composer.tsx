import type { TaskOperation } from '@quillmere/domain/task-operation'
import { type JSX, Show } from 'solid-js'
import type { TaskAgentStatus } from '../../conversation/agent-session.ts'
import { treeWorkOf } from '../../lib/work.ts'
import { t } from '../../text/t.ts'
import { canSendTaskQueueRequestNow, type QueuedRequestPreview } from '../../turns/queue-rules.ts'
import type { TaskPromptOptions, TaskTurnPhase } from '../../turns/records.ts'
import { fitRow } from '../../ui/fit-row.ts'
import { goOnWriting, PromptBox } from '../../ui/prompt-box.tsx'
import { ComposerAttachments } from './attachments.tsx'
import { AttachButton, SendButtons } from './buttons.tsx'
import type { Drafts, LatePictures } from './drafts.ts'
import { createImageInput } from './images.ts'
import { QueuedRequests } from './queued-requests.tsx'
import '../../ui/composer.css'

/** The way of a task's prompts to its agent. */
export interface TaskPrompts {
  queuedRequestPreviews: (taskId: string) => readonly QueuedRequestPreview[]
  /** One of them is on its way out. */
  isSending: (taskId: string) => boolean
  /** None of them goes out by itself. */
  waitsForUser: (taskId: string) => boolean
  removeQueuedTaskRequest: (taskId: string, requestId: string) => void
  sendQueuedTaskRequestNow: (taskId: string, requestId: string) => void
  /** Of the selected task. */
  sendDraft: (late?: LatePictures) => void
  /** The user's own draft stays as it is. */
  sendPrompt: (options: TaskPromptOptions) => void
  stopActivePrompt: () => void
  appendWorkspaceSetupMessage: (taskId: string, body: string) => void
  upsertTaskOperation: (taskId: string, operation: TaskOperation) => void
}

interface TaskComposerProps {
  taskId: string
  drafts: Drafts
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
  const queued = () => prompts.queuedRequestPreviews(props.taskId)
  const text = () => drafts.textOf(props.taskId)
  const images = createImageInput({
    drafts,
    taskId: () => props.taskId,
    unavailable: 'Image paste is available only inside the desktop runtime.',
    failure: 'Unable to save pasted image.',
  })
  const blocked = () => props.readOnly || !props.ready || props.gitBusy
  const canSendNow = () => text().trim() !== '' || drafts.attachmentsOf(props.taskId).length > 0
  const queues = () => props.working || queued().length > 0

  let composer!: HTMLElement
  const writeOn = () => goOnWriting(composer)

  function send(): void {
    writeOn()
    prompts.sendDraft(images.takeUnderway())
    props.onSent()
  }

  return (
    <section ref={composer} class="task-composer" classList={{ disabled: !props.ready || props.gitBusy }}>
      <ComposerAttachments drafts={drafts} taskId={props.taskId} onRemoved={writeOn} />
      <PromptBox
        text={text()}
        placeholder={placeholder(props)}
        disabled={blocked()}
        onType={(text) => drafts.write(props.taskId, text)}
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
