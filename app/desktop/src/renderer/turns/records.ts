import type { Task } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { GitChangeSnapshot, TaskFileDiff } from '@quillmere/domain/workspace-records'

export type TaskTurnPhase =
  'sending_message' | 'starting_runtime' | 'waiting_response' | 'streaming_response' | 'stopping' | 'stalled'

/** The running turn of a task: the agent's work on one prompt. The record is deleted when the turn ends. */
export interface TaskTurnState {
  taskId: string
  /** Id of the prompt. */
  runId: string
  phase: TaskTurnPhase
  /** Start time as returned by `awakeNow`, a clock that stops while the machine sleeps. */
  startedAt: number
  threadId?: string
}

/** The team's instructions for agents in this project and workflow, and the project's language. They are sent with each
 * prompt. */
export interface TaskPromptContext {
  projectRules: string
  projectPreferredLanguage: string
  workflowRules: string
}

/** Identifies the remote command (a prompt sent from another device) that created a prompt, so that its result can be
 * reported to the cloud. */
export interface RemoteCommandDispatch {
  remoteCommandId: string
  claimToken: string
  clientCommandId: string
  /** Missing in the data of older versions. */
  taskId?: string
  /** Whether the cloud has confirmed the start of the remote command. `asked`: the request was sent, but its response
   * may have been lost. */
  start?: 'asked' | 'confirmed'
}

/** Options for sending a single prompt. */
export interface TaskPromptOptions {
  composerText?: string
  /** Text that the conversation shows as the user's message. The agent may receive a longer one. */
  visibleBody?: string
  runtimePrompt?: string
  attachments?: ImageAttachment[]
  /** False if the agent should not be told about a paused Git operation, such as a merge with conflicts. */
  includeGitOperationContext?: boolean
  remoteCommand?: RemoteCommandDispatch
  /** `held`: the prompt stays in the queue until the user sends it. */
  state?: 'held'
}

/** A prompt with everything that is needed to send it, even if the user has opened another task meanwhile. Stored
 * on disk until the agent has finished with the prompt. */
export interface QueuedTaskRequest {
  id: string
  createdAt: string
  task: Task
  composerText: string
  visibleBody: string
  runtimePrompt: string
  attachments: ImageAttachment[]
  includeGitOperationContext: boolean
  context: TaskPromptContext
  remoteCommand?: RemoteCommandDispatch
  /** `waiting`: is sent after the prompts before it. `held`: is not sent until the user sends it. `replaced`: will be
   * discarded, because the user has stopped the agent and a newer prompt is queued. `asked`: was passed to the main
   * process, so an agent may have received it. */
  state: 'waiting' | 'held' | 'replaced' | 'asked'
  /** ID of the window that queued the prompt or last resumed it. A reload of the page does not change the ID. While
   * this window is open, the main process knows whether an agent has received the prompt. */
  window?: string
  /** True if the model's cost is charged to the user's Quillmere balance. */
  isBilled?: boolean
  /** How often the prompt was queued again after the page was reloaded. The number of attempts is limited. */
  tries?: number
  /** State of the worktree's files before the agent started. The list of files that the agent has changed is
   * calculated from it. */
  baseline?: GitChangeSnapshot
}

/** Progress of loading a task's older messages from the cloud. */
export interface TaskMessagePageState {
  loadingOlder?: boolean
  /** Cursor of the next older page. `null` if the beginning of the conversation is loaded. */
  nextCursor?: string | null
}

/** State of the file diff in the overview. `loading` and `error` belong to `filePath`. `diff` is the last loaded diff,
 * which belongs to the previous file while the next one is loading. */
export interface OpenFileDiff {
  filePath?: string
  diff?: TaskFileDiff
  loading?: boolean
  error?: string
}
