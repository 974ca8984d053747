import type { Task } from '@quillmere/domain/cloud-records'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { TaskGitInfo, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { RemoteCommandDispatch } from '../remote-commands/worker.ts'

export type TaskTurnPhase =
  'sending_message' | 'starting_runtime' | 'waiting_response' | 'streaming_response' | 'stopping' | 'stalled'

/** The turn that the page believes runs in a task. A turn that has ended has no record. */
export interface TaskTurnState {
  taskId: string
  runId: string
  phase: TaskTurnPhase
  startedAt: number
  updatedAt: number
  lastActivityAt: number
  lastActivityReason: string
  threadId?: string
  error?: string
}

/** What somebody asks of one prompt. */
export interface TaskPromptOptions {
  composerText?: string
  /** What the conversation shows as the user's message. */
  visibleBody?: string
  runtimePrompt?: string
  attachments?: readonly ImageAttachment[]
  preserveComposerDraft?: boolean
  /** False leaves out what a paused Git operation would put in front of the prompt. */
  includeGitOperationContext?: boolean
  remoteCommand?: RemoteCommandDispatch
  /** The cloud has accepted that the command was sent. */
  remoteCommandSentConfirmed?: boolean
}

/** What goes with a prompt from its project and workflow. */
export interface TaskPromptContext {
  projectRules: string
  projectPreferredLanguage: string
  workflowRules: string
  gitInfo: TaskGitInfo
}

export interface QueuedTaskRequest extends TaskPromptOptions {
  id: string
  taskId: string
  composerText: string
  visibleBody: string
  runtimePrompt: string
  attachments: readonly ImageAttachment[]
  projectRules?: string
  projectPreferredLanguage?: string
  workflowRules?: string
  createdAt: string
}

/** Lets a queue go on for a task that is no longer selected. */
export interface TaskQueueFallback {
  task?: Task
  binding?: TaskWorkspaceBinding
  context?: TaskPromptContext
}

/** The latest start of a turn, whatever its task. */
export interface CodexPhase0State {
  status: 'idle' | 'starting' | 'ready' | 'error'
  taskId?: string
  taskTitle?: string
  threadId?: string
  cwd?: string
  model?: string
  provider?: string
  events?: readonly string[]
  finalMessage?: string
  error?: string
}

/** How far the cloud's history of a task has been read. */
export interface TaskMessagePageState {
  hydrated: boolean
  loadingRecent: boolean
  loadingOlder: boolean
  nextCursor: string | null
}

/** The preview only feeds the thumbnail; it never leaves the composer. */
export interface ComposerAttachment extends ImageAttachment {
  previewDataUrl?: string
}
