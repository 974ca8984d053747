import type {
  CustomModelDraft,
  CustomModelTestResult,
  CustomProviderDraft,
  CustomProviderModelDraft,
  LocalCodexSettingsInfo,
  LocalRuntimeOverrides,
  LocalRuntimeTestResult,
} from '@quillmere/domain/agent-settings'
import type {
  AgentProgressEvent,
  AgentTaskTurnRequest,
  AgentTurnCancelResult,
  AgentTurnControlRequest,
  AgentTurnResult,
  AgentTurnRuntimeState,
  AgentTurnStatus,
  AssistantDelta,
  CodexRuntimeInfo,
  QuickMessageAssistantDelta,
  QuickMessageProgressEvent,
  QuickMessageTurnControlRequest,
  QuickMessageTurnRequest,
  QuickMessageTurnResult,
  QuickMessageWorkspaceFolder,
  TurnOfChat,
  TurnOfTask,
} from '@quillmere/domain/agent-turn'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import type { CustomModelConfig, CustomModelProvider, WithKeyMark } from '@quillmere/domain/custom-models'
import type { Job } from '@quillmere/domain/jobs'
import type {
  LocalCommitMessageRequest,
  LocalCommitMessageResult,
  LocalDailySummaryRequest,
  ModelTextRequest,
  ModelTextResult,
} from '@quillmere/domain/model-text'
import type {
  ApiRuntimeConfig,
  CloudCall,
  CloudResponse,
  ImageAttachmentInput,
  LocalPathsInfo,
  PastedImage,
  PickImageResult,
  RendererLogEvent,
  SaveImageResult,
  UpdateState,
} from '@quillmere/domain/shell-records'
import type {
  WikiChatCancelInput,
  WikiChatCancelResult,
  WikiChatSession,
  WikiChatSessionEvent,
  WikiChatSessionRequest,
  WikiChatStartInput,
  WikiChatStartResult,
  WikiNavigationState,
} from '@quillmere/domain/wiki-chat'
import type {
  ProjectWikiFileRequest,
  ProjectWikiListing,
  ProjectWikiRequest,
  TaskWikiListing,
  WikiAssetResult,
  WikiFileResult,
} from '@quillmere/domain/wiki-records'
import type {
  DirectoryDetectionRequest,
  DirectoryDetectionResult,
  GitChangeSnapshot,
  GitChangeSummaryRequest,
  GitChangeSummaryResult,
  GitCommitLog,
  GitOperationResult,
  OriginDecision,
  OriginSettlement,
  ProjectCommitLogRequest,
  ProjectRemoteBranchesRequest,
  ProjectRepositoryPreparation,
  ProjectRepositoryRequest,
  RemoteBranchList,
  RemoteDirectoryListing,
  RemoteDirectoryRequest,
  RemotePathValidation,
  RemoteSshTest,
  TaskBranchChange,
  TaskBranchRequest,
  TaskCommitLogRequest,
  TaskCommitPreparation,
  TaskCommitRequest,
  TaskCreateValidationResult,
  TaskFileDiff,
  TaskFilePreviewRequest,
  TaskFileRequest,
  TaskFilesRequest,
  TaskGitInfo,
  TaskGitInfoRequest,
  TaskSyncRequest,
  TaskWorkspaceRequest,
  WorkspaceFileListing,
  WorkspaceImageFile,
  WorkspaceSetupCompleteEvent,
  WorkspaceSetupInput,
  WorkspaceSetupProgressEvent,
  WorkspaceSetupResult,
  WorkspaceTextFile,
  WorkspaceValidationRequest,
  WorkspaceValidationResult,
} from '@quillmere/domain/workspace-records'

/** Everything that the page may ask of the main process, and everything that it may be told. Both sides take
 * their types from this table, and the page's object `quillmere` is made from it. */

declare const signature: unique symbol
interface Request<F> {
  kind: 'request'
  [signature]?: (f: F) => F
}
interface Push<Value> {
  kind: 'push'
  [signature]?: (value: Value) => Value
}

const ask = <F extends (...args: never[]) => unknown>(): Request<F> => ({ kind: 'request' })
const push = <Value>(): Push<Value> => ({ kind: 'push' })

export const contract = {
  window: {
    toggleMaximize: ask<() => boolean>(),
  },
  config: {
    getApiConfig: ask<() => ApiRuntimeConfig>(),
    getLocalPaths: ask<() => LocalPathsInfo>(),
  },
  session: {
    read: ask<() => AuthSession | null>(),
    /** Answers when the system's key store does, which may ask its user first. */
    readLate: ask<() => AuthSession | null>(),
    /** Stores only while the session with the token `replaces` is stored; null stores in any case. */
    save: ask<(session: AuthSession, replaces: string | null) => boolean>(),
    /** Removes the stored session if it has this token. */
    clear: ask<(token: string) => boolean>(),
  },
  cloud: {
    /** Sends a call to the cloud, and never a second time. */
    send: ask<(call: CloudCall) => CloudResponse>(),
  },
  updates: {
    getState: ask<() => UpdateState>(),
    check: ask<() => UpdateState>(),
    downloadAndInstall: ask<() => UpdateState>(),
    onState: push<UpdateState>(),
  },
  log: {
    event: ask<(event: RendererLogEvent) => boolean>(),
  },
  notifications: {
    setUnreadTaskCompletions: ask<(count: number) => boolean>(),
  },
  filesystem: {
    selectDirectory: ask<(options?: { defaultPath?: string }) => string | null>(),
  },
  cache: {
    readJson: ask<(key: string) => unknown>(),
    writeJson: ask<(key: string, value: unknown) => boolean>(),
    /** Writes a list of which only the end has changed: `items` are all from the place `start` on. */
    writeListEnd: ask<(key: string, start: number, items: unknown[]) => boolean>(),
    deleteJson: ask<(key: string) => boolean>(),
  },
  attachments: {
    saveImage: ask<(input: ImageAttachmentInput) => SaveImageResult>(),
    pickImage: ask<() => PickImageResult>(),
    readClipboardImage: ask<() => PastedImage | null>(),
    readImageDataUrl: ask<(localPath: string) => string | null>(),
    showImageMenu: ask<(localPath: string) => boolean>(),
    saveImageAs: ask<(localPath: string) => boolean>(),
  },
  workspace: {
    setupTask: ask<(input: WorkspaceSetupInput) => WorkspaceSetupResult>(),
    startSetupTask: ask<(input: WorkspaceSetupInput) => { jobId: string }>(),
    cancelSetupTask: ask<(jobId: string) => boolean>(),
    validateTask: ask<(input: WorkspaceValidationRequest) => WorkspaceValidationResult>(),
    changeTaskBranch: ask<(input: TaskBranchChange) => GitOperationResult>(),
    validateTaskCreate: ask<(input: WorkspaceSetupInput) => TaskCreateValidationResult>(),
    getGitInfo: ask<(input: TaskGitInfoRequest) => TaskGitInfo>(),
    getGitChangeSnapshot: ask<(input: TaskWorkspaceRequest) => GitChangeSnapshot>(),
    summarizeGitChanges: ask<(input: GitChangeSummaryRequest) => GitChangeSummaryResult>(),
    listProjectGitCommits: ask<(input: ProjectCommitLogRequest) => GitCommitLog>(),
    getFileDiff: ask<(input: TaskFileRequest) => TaskFileDiff>(),
    listFiles: ask<(input: TaskFilesRequest) => WorkspaceFileListing>(),
    readTextFile: ask<(input: TaskFilePreviewRequest) => WorkspaceTextFile>(),
    /** Copies a file to where the user wants it. False if they cancel. */
    saveFileAs: ask<(input: TaskFileRequest) => boolean>(),
    readImageFile: ask<(input: TaskFilePreviewRequest) => WorkspaceImageFile>(),
    listProjectWiki: ask<(request: ProjectWikiRequest) => ProjectWikiListing>(),
    readProjectWikiFile: ask<(request: ProjectWikiFileRequest) => WikiFileResult>(),
    readProjectWikiAsset: ask<(request: ProjectWikiFileRequest) => WikiAssetResult>(),
    listRemoteBranches: ask<(input: TaskWorkspaceRequest) => RemoteBranchList>(),
    fetchRemoteBranches: ask<(input: TaskWorkspaceRequest) => RemoteBranchList>(),
    listProjectRemoteBranches: ask<(input: ProjectRemoteBranchesRequest) => RemoteBranchList>(),
    prepareProjectRepository: ask<(input: ProjectRepositoryRequest) => ProjectRepositoryPreparation>(),
    testRemoteSsh: ask<(input: { target: string }) => RemoteSshTest>(),
    listRemoteDirectories: ask<(input: { target: string; path?: string }) => RemoteDirectoryListing>(),
    validateRemotePath: ask<(input: { target: string; path?: string }) => RemotePathValidation>(),
    settleOrigin: ask<(input: OriginDecision) => OriginSettlement>(),
    detectDirectory: ask<(input: DirectoryDetectionRequest) => DirectoryDetectionResult>(),
    commitTask: ask<(input: TaskCommitRequest) => GitOperationResult>(),
    resetTaskChanges: ask<(input: TaskWorkspaceRequest) => GitOperationResult>(),
    syncMergeTask: ask<(input: TaskSyncRequest) => GitOperationResult>(),
    forcePushTask: ask<(input: TaskBranchRequest) => GitOperationResult>(),
    replaceTaskBranch: ask<(input: TaskBranchRequest) => GitOperationResult>(),
    abortGitOperation: ask<(input: TaskWorkspaceRequest) => GitOperationResult>(),
    // The page calls none of these yet.
    listGitCommits: ask<(input: TaskCommitLogRequest) => GitCommitLog>(),
    listWiki: ask<(input: TaskWorkspaceRequest) => TaskWikiListing>(),
    readWikiFile: ask<(input: TaskFilePreviewRequest) => WikiFileResult>(),
    validateRemoteDirectory: ask<(input: RemoteDirectoryRequest) => RemotePathValidation>(),
    prepareTaskCommit: ask<(input: TaskWorkspaceRequest) => TaskCommitPreparation>(),
    onSetupTaskProgress: push<WorkspaceSetupProgressEvent>(),
    onSetupTaskComplete: push<WorkspaceSetupCompleteEvent>(),
  },
  /** What is at work, and what came of it: see `Job`. */
  work: {
    /** For a page that loads. */
    list: ask<() => Job[]>(),
    /** The same again at every beginning, step and end. */
    onChange: push<Job[]>(),
    /** The page has kept the result, and the record goes. */
    take: ask<(id: string) => boolean>(),
    /** Stops a Git operation where it waits. What moves files comes to its end. */
    stopGit: ask<(id: string) => boolean>(),
    /** Ends the agents and set-ups of a task, chat, workflow or project that is destroyed or left; without an id all of
     * them, for signing out. Git comes to its end. Answers when nothing of it is at work any more. Whoever asks drops
     * the prompts that wait in the page first, or they would begin the next turn. */
    end: ask<(id?: string) => boolean>(),
    /** Whether the agent of a task has left a command running, such as a server. */
    hasCommands: ask<(taskId: string) => boolean>(),
    /** Ends the agent of a task that its user has closed, with such commands. A turn that still works comes to its end
     * first; by then the task may be open again. */
    close: ask<(taskId: string) => boolean>(),
    reopen: ask<(taskId: string) => boolean>(),
  },
  wiki: {
    getNavigationState: ask<(userId: string) => WikiNavigationState>(),
    saveNavigationState: ask<(input: { userId: string; state: WikiNavigationState }) => boolean>(),
    getChatSession: ask<(request: WikiChatSessionRequest) => WikiChatSession>(),
    startChatTurn: ask<(input: WikiChatStartInput) => WikiChatStartResult>(),
    cancelChatTurn: ask<(input: WikiChatCancelInput) => WikiChatCancelResult>(),
    onChatSessionEvent: push<WikiChatSessionEvent>(),
  },
  agent: {
    getCodexRuntimeInfo: ask<() => CodexRuntimeInfo>(),
    getLocalCodexSettings: ask<() => LocalCodexSettingsInfo>(),
    saveLocalCodexSettings: ask<(paths: LocalRuntimeOverrides) => LocalCodexSettingsInfo>(),
    resetLocalCodexSettings: ask<() => LocalCodexSettingsInfo>(),
    testLocalCodexSettings: ask<(paths: LocalRuntimeOverrides) => LocalRuntimeTestResult>(),
    testLocalClaudeCodeSettings: ask<(paths: LocalRuntimeOverrides) => LocalRuntimeTestResult>(),
    listCustomModels: ask<() => WithKeyMark<CustomModelConfig>[]>(),
    listCustomModelProviders: ask<() => WithKeyMark<CustomModelProvider>[]>(),
    saveCustomModelProvider: ask<(draft: CustomProviderDraft) => WithKeyMark<CustomModelProvider>[]>(),
    deleteCustomModelProvider: ask<(id: string | { id: string }) => WithKeyMark<CustomModelProvider>[]>(),
    saveCustomProviderModel: ask<(draft: CustomProviderModelDraft) => WithKeyMark<CustomModelProvider>[]>(),
    deleteCustomProviderModel:
      ask<(ids: { providerId: string; modelId: string }) => WithKeyMark<CustomModelProvider>[]>(),
    testCustomModel: ask<(draft: CustomModelDraft) => CustomModelTestResult>(),
    generateModelText: ask<(request: ModelTextRequest) => ModelTextResult>(),
    startCodexPhase0: ask<(request: AgentTaskTurnRequest) => AgentTurnResult>(),
    cancelCodexTurn: ask<(turn: TurnOfTask) => AgentTurnCancelResult>(),
    startQuickMessageTurn: ask<(request: QuickMessageTurnRequest) => QuickMessageTurnResult>(),
    cancelQuickMessageTurn: ask<(turn: TurnOfChat) => AgentTurnCancelResult>(),
    /** Where the conversation's agent works on this machine; `path` is what its user has chosen. */
    getQuickMessageWorkspacePath:
      ask<
        (request: { userId: string; conversationId: string; path?: string }) => QuickMessageWorkspaceFolder
      >(),
    onQuickMessageProgress: push<QuickMessageProgressEvent>(),
    onQuickMessageAssistantDelta: push<QuickMessageAssistantDelta>(),
    onAgentTurnRuntimeEvent: push<AgentTurnRuntimeState>(),
    onCodexPhase0Progress: push<AgentProgressEvent>(),
    onCodexAssistantDelta: push<AssistantDelta>(),
    // The page calls none of these yet.
    saveCustomModel: ask<(draft: CustomModelDraft) => WithKeyMark<CustomModelConfig>[]>(),
    deleteCustomModel: ask<(id: string | { id: string }) => WithKeyMark<CustomModelConfig>[]>(),
    generateLocalCommitMessage: ask<(request: LocalCommitMessageRequest) => LocalCommitMessageResult>(),
    generateLocalDailySummary: ask<(request: LocalDailySummaryRequest) => ModelTextResult>(),
    getCodexTurnStatus: ask<(request: AgentTurnControlRequest) => AgentTurnStatus>(),
    getQuickMessageTurnStatus: ask<(request: QuickMessageTurnControlRequest) => AgentTurnStatus>(),
  },
}

type Contract = typeof contract
type Group = keyof Contract

type RequestNames<G extends Group> = {
  [Name in keyof Contract[G]]: Contract[G][Name] extends Request<infer _> ? Name : never
}[keyof Contract[G]]
type PushNames<G extends Group> = Exclude<keyof Contract[G], RequestNames<G>>

type Signature<Entry> = Entry extends Request<infer F> ? F : never
type Call<F> = F extends (...args: infer Args) => infer Answer
  ? (...args: Args) => Promise<Awaited<Answer>>
  : never
type Value<Entry> = Entry extends Push<infer V> ? V : never

/** The global object `quillmere` of the page. */
export type DesktopBridge = {
  platform: string
  version: string
  appInfo: { version: string; gitCommit: string }
} & {
  [G in Group]: { [Name in RequestNames<G>]: Call<Signature<Contract[G][Name]>> } & {
    [Name in PushNames<G>]: (callback: (value: Value<Contract[G][Name]>) => void) => () => void
  }
}

/** The name of a push event, as "group.name". */
export type PushEvent = { [G in Group]: `${G}.${PushNames<G> & string}` }[Group]
export type PushValue<E extends PushEvent> = E extends `${infer G extends Group}.${infer Name}`
  ? Name extends keyof Contract[G]
    ? Value<Contract[G][Name]>
    : never
  : never

/** The window whose page sent a request; it outlives a reload of the page. */
export interface Caller {
  /** Sends an event to this window alone; dropped when it has closed. */
  push<E extends PushEvent>(event: E, value: PushValue<E>): void
}

type Handler<F> = F extends (...args: infer Args) => infer Answer
  ? (caller: Caller, ...args: Args) => Awaited<Answer> | Promise<Awaited<Answer>>
  : never

/** Work functions of one group. */
export type Handlers<G extends Group> = {
  [Name in RequestNames<G>]: Handler<Signature<Contract[G][Name]>>
}
export type AllHandlers = { [G in Group]: Handlers<G> }
