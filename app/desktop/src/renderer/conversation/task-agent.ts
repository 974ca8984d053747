import type { AuthSession, Task, TaskOperation } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { AgentTurnChangeSummary, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { TaskAgentSession, TaskAgentStatus } from './agent-session.ts'
import type { TaskChatItem, TaskTimelineItem } from './timeline.ts'

export interface LocalMessagePageState {
  /** The newest page has been read. */
  hydrated: boolean
  loading: boolean
  hasOlder: boolean
  nextOffset?: number
}

type Binding = TaskWorkspaceBinding | null | undefined
interface SaveOptions {
  /** Shows the "Saved" label once the change is on disk. */
  showSaved?: boolean
}

/** The conversations of the signed-in user's tasks. */
export interface TaskAgentController {
  loadForCurrentUser(): Promise<void>
  hydrateMessagesForTask(taskId: string, options?: { force?: boolean }): Promise<void>
  /** Answers whether the next older page held anything. */
  loadOlderLocalMessages(taskId: string): Promise<boolean>
  /** By task id. */
  localMessagePages(): Readonly<Record<string, LocalMessagePageState>>
  messagesForTask(taskId: string): TaskTimelineItem[]
  /** What belongs into the cloud. */
  messagesForRemote(taskId: string): TaskTimelineItem[]
  chatMessagesForTask(taskId: string): TaskChatItem[]
  statusForTask(taskId: string): TaskAgentStatus
  sessionForTask(taskId: string): TaskAgentSession | undefined
  savedVisible(): boolean
  ensureSession(taskId: string, binding: Binding): TaskAgentSession | undefined
  /** Answers the prompt for the agent, or false when there is nothing to send or no worktree to work in. */
  beginPrompt(
    task: Pick<Task, 'id'>,
    binding: Binding,
    prompt: string,
    options?: { messageBody?: string; attachments?: ImageAttachment[] },
  ): string | false
  /** Answers the id of the answer's item. */
  completePrompt(
    task: Pick<Task, 'id'>,
    binding: Binding,
    body: string,
    attachments?: ImageAttachment[],
    durationMs?: number,
  ): string
  failPrompt(task: Pick<Task, 'id'>, binding: Binding, message: string): void
  /** Keeps what has been streamed when the agent is found idle; answers the id of its item. */
  reconcilePromptAfterRuntimeIdle(taskId: string, binding: Binding, durationMs?: number): string | undefined
  appendSystemMessage(taskId: string, body: string, options?: SaveOptions): void
  upsertTaskOperation(taskId: string, payload: TaskOperation, options?: SaveOptions): void
  attachCodexThread(taskId: string, binding: Binding, threadId: string): TaskAgentSession | undefined
  appendAssistantDelta(taskId: string, delta: string): void
  hasAssistantStream(taskId: string): boolean
  attachChangeSummaryToAssistantMessage(
    taskId: string,
    messageId: string,
    changeSummary: AgentTurnChangeSummary,
  ): boolean
  mergeMessages(taskId: string, incoming: TaskTimelineItem[], options?: SaveOptions): void
  /** A reply without an agent. */
  sendPreviewPrompt(task: Pick<Task, 'id'>, binding: Binding, prompt: string): boolean
  stopPrompt(task: Pick<Task, 'id'>, durationMs?: number): void
  appendMessage(taskId: string, item: TaskTimelineItem, options?: SaveOptions): void
  showSavedLabel(): void
  reset(): void
  flushPendingSave(): void
}

interface Options {
  isActiveTurn?: (taskId: string) => boolean
}

export function createTaskAgentController(
  _authSession: () => AuthSession | null | undefined,
  _options: Options = {},
): TaskAgentController {
  throw new Error('The conversation store is being built.')
}
