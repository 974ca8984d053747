import type { Task } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { GitChangeSnapshot, TaskFileDiff } from '@quillmere/domain/workspace-records'

export type TaskTurnPhase =
  'sending_message' | 'starting_runtime' | 'waiting_response' | 'streaming_response' | 'stopping' | 'stalled'

/** The turn of a task's prompt. One that has ended has no record. */
export interface TaskTurnState {
  taskId: string
  /** The id of the prompt that it works on. */
  runId: string
  phase: TaskTurnPhase
  /** As `awakeNow` tells the time. */
  startedAt: number
  threadId?: string
}

/** What goes with a prompt from its project and workflow. */
export interface TaskPromptContext {
  projectRules: string
  projectPreferredLanguage: string
  workflowRules: string
}

/** Travels with the prompt of a remote command, so that whoever ends it can report how it went. */
export interface RemoteCommandDispatch {
  remoteCommandId: string
  claimToken: string
  clientCommandId: string
  /** Older versions have not stored it. */
  taskId?: string
  /** What the cloud knows of its start. "asked": the answer was lost. */
  start?: 'asked' | 'confirmed'
}

/** What somebody asks of one prompt. */
export interface TaskPromptOptions {
  composerText?: string
  /** What the conversation shows as the user's message. */
  visibleBody?: string
  runtimePrompt?: string
  attachments?: ImageAttachment[]
  /** False leaves out what a paused Git operation would put in front of the prompt. */
  includeGitOperationContext?: boolean
  remoteCommand?: RemoteCommandDispatch
  /** "held" sends it only when its user says so. */
  state?: 'held'
}

/** A prompt with all that it takes to send it, also after its task has left the screen. It is on disk until its turn
 * has ended. */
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
  /** "waiting" goes out when its turn comes, "held" only when its user says so. "replaced": the user has stopped the
   * turn before it, and written a later one; it is dropped when that turn has ended. "asked": an agent may have it. */
  state: 'waiting' | 'held' | 'replaced' | 'asked'
  /** Where it was written, or taken up again. The main process can tell of it as long as this window is open. */
  window?: string
  /** The model is paid from the user's balance. */
  isBilled?: boolean
  /** How often a page has begun with it. */
  tries?: number
  /** How the worktree was before its turn. */
  baseline?: GitChangeSnapshot
}

/** How far the cloud's history of a task has been read. */
export interface TaskMessagePageState {
  loadingOlder?: boolean
  /** Where a reader goes on; null at the beginning of the conversation. */
  nextCursor?: string | null
}

/** `diff` is the last one that was read, which may be of another file; `loading` and `error` are about the chosen
 * one. */
export interface OpenFileDiff {
  filePath?: string
  diff?: TaskFileDiff
  loading?: boolean
  error?: string
}
