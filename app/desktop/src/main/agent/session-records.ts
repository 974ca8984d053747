import type { LocalRuntimePaths } from '@quillmere/domain/agent-clients'
import type {
  AgentProgressEvent,
  AgentTurnRuntimeState,
  AgentTurnScope,
  AssistantDelta,
  TruncationReason,
} from '@quillmere/domain/agent-turn'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import type { AgentExecutionProvider, ImageGenerationRoute } from '@quillmere/domain/selection'
import type { ImageAttachment } from '@quillmere/domain/shell-records'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'

/** A request's model choice, resolved for this machine. Includes the paths of an agent program that the user has
 * installed. Never changed after it was created. */
export interface SessionRuntime extends Partial<LocalRuntimePaths> {
  selectionFingerprint: string
  imageGeneration: ImageGenerationRoute
  provider: AgentExecutionProvider
  /** Model ID that is passed to the CLI. */
  model: string
  /** Model ID in the registry, which the page shows. */
  displayModel: string
  thinkingLevel: string
  /** Token of the signed-in session; only for the service's gateway. */
  authToken?: string
  /** True if the agent is started with the todo tools. */
  quillmereTodoEnabled: boolean
  customConfigId?: string
  customBaseUrl?: string
  customApiKey?: string
  customWireApi?: 'responses' | 'chat'
}

export interface AgentLaunchCommand {
  command: string
  args: string[]
  /** True if the program is a script that `node` runs. */
  viaNode: boolean
}

/** How a session's agent processes are started. Prepared once for each session. */
export interface AgentLaunch {
  /** The agent's own program, even if another program starts it. */
  binary: string
  /** The complete environment of the agent. `CODEX_HOME` is the Codex home of the session. */
  env: NodeJS.ProcessEnv
  /** Returns the command line, including the tool servers. Codex is started as an app server, and Claude Code with
   * the arguments of one turn. */
  command(turnArgs?: string[]): AgentLaunchCommand
  /** Ends what the environment refers to, such as the connection to an SSH host. Can be called twice. */
  dispose(): Promise<void>
}

export interface AgentSessionInput {
  /** The user's ID, as a folder name. */
  userId: string
  taskId: string
  projectId?: string
  workflowId?: string
  /** Working directory of the agent. For an SSH workspace, this is the local proxy folder. */
  cwd: string
  /** Identity of the folder. A later folder with the same path has another one. */
  folder?: string
  /** Identity of the user's own agent program. After an update of Codex, a running old version lacks its helper
   * programs. */
  program?: string
  /** Hash of the account that the user's own Codex is logged in with. A running Codex keeps using its first
   * account. */
  login?: string
  /** The worktree on the SSH host. The same as `cwd` if absent. */
  worktreePath?: string
  runtime: SessionRuntime
  permissionMode: AgentPermissionMode
  /** True if nobody will continue this conversation. It must not appear in the user's own lists of conversations. */
  isOneShot?: boolean
  /** True if the agent only responds to questions. It reads texts by other people, who may want it to send data
   * away. */
  readsOnly?: boolean
  /** Local when absent. */
  location?: WorkspaceLocation
  /** Prepares the processes of the agent. Rejects with a readable message if the agent can't be started. Called once,
   * by `start`. */
  prepareLaunch(): Promise<AgentLaunch>
  /** Called when the session has ended. Later turns must not find it any more. */
  onEnded?: () => void
  /** Called between two turns, when nothing that the agent has started is running any more. */
  onCommandsEnded?: () => void
  /** Called when the agent starts working on its own. It is interrupted unless the callback starts a turn (without a
   * prompt) before it returns. */
  onBegin?: () => void
  /** True if another running session writes to the same thread. */
  isShared?: (threadId: string) => boolean
}

/** Input for creating a session. The list of sessions adds the other fields. */
export type SessionInput = Omit<
  AgentSessionInput,
  'prepareLaunch' | 'onEnded' | 'onCommandsEnded' | 'onBegin' | 'isShared'
>

/** The prompt for one turn. Only agents with a system prompt get it in parts. */
export interface AgentPrompt {
  /** The user's text, or the whole prompt. */
  text: string
  /** Text for the system prompt. It is the same in every turn, unless the user changes something. */
  rules?: string
  /** What the user's text doesn't include, such as messages that were written elsewhere. */
  context?: string
}

export interface AgentTurnCallbacks extends Omit<AgentPrompt, 'text'> {
  runtimeScope?: AgentTurnScope
  onProgress?: (event: AgentProgressEvent) => void
  onAssistantDelta?: (delta: AssistantDelta) => void
  onRuntimeEvent?: (event: AgentTurnRuntimeState) => void
  /** Called when the connection to the model was interrupted and the agent retries. */
  onReconnect?: (reason: string) => void
  /** Messages that the user should see from the beginning of the turn. */
  notes?: string[]
}

export interface SessionStartResult {
  /** True if a saved thread was requested, but a new one was started. */
  restarted: boolean
  resumed: boolean
}

export interface SessionTurnResult {
  /** Progress messages of the turn. The last one is "turn completed". */
  events: string[]
  turnId?: string
  finalMessage?: string
  /** The last message of the answer, without what the agent has said before. */
  lastMessage?: string
  /** Set if the final message is incomplete. */
  truncatedBy?: TruncationReason
  attachments?: ImageAttachment[]
}
