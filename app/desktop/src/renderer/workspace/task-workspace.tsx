import { For, Show } from 'solid-js'
import { TaskComposer } from './composer/task-composer.tsx'
import type { TaskWorkspaceProps } from './screen/props.ts'
import { createTaskWorkspaceState } from './screen/state.ts'
import './task-workspace.css'

/** The screen of the selected task: its conversation, and everything that is done with its worktree. */
export function TaskWorkspace(props: TaskWorkspaceProps) {
  const state = createTaskWorkspaceState(props)
  return (
    <section ref={props.bindWorkspaceRef} class="workspace" classList={{ empty: !props.task }}>
      <Show when={props.task} fallback={<EmptyTaskWorkspace />}>
        {(task) => (
          <div class="workspace-main">
            <div class="plain-conversation selectable">
              <For each={props.messages}>
                {(item) => (
                  <article>
                    <header>{item.author}</header>
                    <p>{item.body}</p>
                  </article>
                )}
              </For>
            </div>
            <Show when={!state.isExternalViewer()}>
              <TaskComposer
                taskId={task().id}
                text={props.composerText}
                resetKey={props.composerResetKey}
                attachments={props.composerAttachments}
                attachmentError={props.composerAttachmentError}
                agentStatus={props.agentStatus}
                taskTurnPhase={props.taskTurnPhase}
                chatSavedVisible={props.chatSavedVisible}
                readOnly={state.isTaskReadOnly()}
                ready={state.isReady()}
                gitBusy={state.gitSync.syncMergeBusy()}
                validatingWorkspace={state.setup.isCurrentTaskValidating()}
                working={state.isWorking()}
                queueSendPending={props.queueSendPending}
                hasGitOperationConflict={state.hasGitOperationConflict()}
                queuedRequests={props.queuedRequests}
                onInput={props.onComposerInput}
                onAddImage={props.onAddComposerImage}
                onAttachmentError={props.onComposerAttachmentError}
                onRemoveAttachment={props.onRemoveComposerAttachment}
                onRemoveQueuedRequest={props.onRemoveQueuedRequest}
                onSendQueuedRequest={props.onSendQueuedRequest}
                onSend={(composerText) => props.onSendPrompt({ composerText })}
                onStop={props.onStopPrompt}
                toolbarControls={undefined}
              />
            </Show>
          </div>
        )}
      </Show>
    </section>
  )
}

const EmptyTaskWorkspace = () => <p class="workspace-empty">请选择一个 task 然后开始工作</p>
