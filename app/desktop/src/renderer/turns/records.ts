import type { Task } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { GitChangeSnapshot, TaskFileDiff } from '@quillmere/domain/workspace-records'

export type TaskTurnPhase =
  'sending_message' | 'starting_runtime' | 'waiting_response' | 'streaming_response' | 'stopping' | 'stalled'

/** The running turn of a task's prompt. The record is deleted when the turn ends. */
export interface TaskTurnState {
  taskId: string
  /** Id of the prompt. */
  runId: string
  phase: TaskTurnPhase
  /** Start time according to `awakeNow`. */
  startedAt: number
  threadId?: string
}

/** Rules and language of the project and workflow, sent with each prompt. */
export interface TaskPromptContext {
  projectRules: string
  projectPreferredLanguage: string
  workflowRules: string
}

/** Identifies the remote command of a prompt, so that its result can be reported. */
export interface RemoteCommandDispatch {
  remoteCommandId: string
  claimToken: string
  clientCommandId: string
  /** Missing in the data of older versions. */
  taskId?: string
  /** State of the start's confirmation by the cloud. `asked`: the cloud was asked, but its response may have been
   * lost. */
  start?: 'asked' | 'confirmed'
}

/** Options of a single prompt. */
export interface TaskPromptOptions {
  composerText?: string
  /** Text that the conversation shows as the user's message. */
  visibleBody?: string
  runtimePrompt?: string
  attachments?: ImageAttachment[]
  /** False to leave out the context of a paused Git operation, which is otherwise put before the prompt. */
  includeGitOperationContext?: boolean
  remoteCommand?: RemoteCommandDispatch
  /** `held`: the prompt is sent only when the user says so. */
  state?: 'held'
}

/** A prompt with everything that is needed to send it, even if its task is no longer shown. Stored on disk until its
 * turn has ended. */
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
  /** `waiting`: sent after the prompts before it. `held`: sent only when the user says so. `replaced`: the user has
   * stopped the previous turn, and only a later prompt is sent; this one is discarded when that turn has ended.
   * `asked`: an agent may have received the prompt. */
  state: 'waiting' | 'held' | 'replaced' | 'asked'
  /** Id of the window that wrote or resumed the prompt. The main process knows the prompt's turn as long as this window
   * is open. */
  window?: string
  /** True if the model is paid from the user's balance. */
  isBilled?: boolean
  /** Number of page loads that have resumed the prompt. */
  tries?: number
  /** Snapshot of the worktree before the turn. */
  baseline?: GitChangeSnapshot
}

/** State of loading a task's messages from the cloud. */
export interface TaskMessagePageState {
  loadingOlder?: boolean
  /** Cursor of the next older messages. `null` at the beginning of the conversation. */
  nextCursor?: string | null
}

/** The file diff in the overview. `diff` is the last loaded one, which may belong to another file. `loading` and
 * `error` belong to `filePath`. */
export interface OpenFileDiff {
  filePath?: string
  diff?: TaskFileDiff
  loading?: boolean
  error?: string
}
