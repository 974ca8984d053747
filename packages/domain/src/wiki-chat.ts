/** Defines the records of a user's chat about a project's documents, and of the document that the user last read. The
 * main process stores both; the page shows copies. */
import type { TruncationReason } from './agent-turn.ts'
import type { AgentSelection } from './selection.ts'

export const WIKI_CHAT_SESSION_SCHEMA_VERSION = 2
export const WIKI_NAVIGATION_SCHEMA_VERSION = 2

export interface WikiChatMessage {
  id: string
  role: 'user' | 'assistant'
  body: string
  model?: string
  /** True while the answer is being written. */
  pending?: true
  /** Set if the model's service ended the answer early. */
  truncatedBy?: TruncationReason
  error?: true
  /** True if there was no answer because the user's Quillmere balance was used up. */
  unpaid?: true
  createdAt: string
}

/** The branch and the model that the last question was asked with. */
export interface WikiChatContext {
  repositoryPath: string
  branch: string
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

export interface WikiChatSession {
  schemaVersion: typeof WIKI_CHAT_SESSION_SCHEMA_VERSION
  userId: string
  projectId: string
  status: 'idle' | 'running' | 'stopping'
  /** The id of the agent's thread (its saved conversation). Empty until the agent has reported an id. */
  threadId: string
  messages: WikiChatMessage[]
  /** Increases with every change, so that a receiver knows which copy is newer. */
  sequence: number
  updatedAt: string
  activeRunId?: string
  activeAssistantMessageId?: string
  context?: WikiChatContext
}

export const emptyWikiChatSession = (userId: string, projectId: string): WikiChatSession => ({
  schemaVersion: WIKI_CHAT_SESSION_SCHEMA_VERSION,
  userId: userId.trim(),
  projectId: projectId.trim(),
  status: 'idle',
  threadId: '',
  messages: [],
  sequence: 0,
  updatedAt: new Date().toISOString(),
})

export interface WikiChatDelta {
  type: 'assistant-delta'
  userId: string
  projectId: string
  runId: string
  messageId: string
  delta: string
  threadId?: string
  sequence: number
  at: string
}

export type WikiChatSessionEvent = { type: 'snapshot'; snapshot: WikiChatSession } | WikiChatDelta

/** A chat that an earlier version stored in the page's local storage. Newer versions store chats in the main
 * process. */
export interface LegacyWikiChatSession {
  threadId?: string
  messages?: { role: 'user' | 'assistant'; body: string; id?: string; model?: string; error?: boolean }[]
}

export interface WikiChatSessionRequest {
  userId: string
  projectId: string
  legacySession?: LegacyWikiChatSession
}

export interface WikiChatStartInput {
  userId: string
  projectId: string
  projectName: string
  repositoryUrl: string
  repositoryPath: string
  branch: string
  /** Names of the wiki's top-level folders. */
  wikiDirectories: string[]
  selectedDocumentPath: string
  question: string
  authToken: string
  model: string
  thinkingLevel: string
  selection?: AgentSelection
}

export interface WikiChatStartResult {
  ok: boolean
  accepted: boolean
  snapshot: WikiChatSession
  error?: string
}

export interface WikiChatCancelInput {
  userId: string
  projectId: string
}

export interface WikiChatCancelResult {
  ok: boolean
  stopped: boolean
  snapshot: WikiChatSession
  error?: string
}

export interface WikiProjectNavigation {
  branch: string
  /** The document last read on each branch. */
  documentsByBranch: Record<string, string>
  model?: string
  thinkingLevel?: string
  selection?: AgentSelection
}

export interface WikiNavigationState {
  schemaVersion: typeof WIKI_NAVIGATION_SCHEMA_VERSION
  lastProjectId: string
  projects: Record<string, WikiProjectNavigation>
}

export const emptyWikiNavigationState = (): WikiNavigationState => ({
  schemaVersion: WIKI_NAVIGATION_SCHEMA_VERSION,
  lastProjectId: '',
  projects: {},
})
