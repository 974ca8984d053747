/** One short text from a model, outside every conversation. */
import type { AgentExecutionProvider, AgentSelection } from './selection.ts'

interface ModelChoice {
  userId?: string
  authToken?: string
  /** The configured default when empty. */
  model?: string
  thinkingLevel?: string
  selection?: AgentSelection
}

/** Who writes the message of a commit. */
export interface CommitWriter extends ModelChoice {
  /** Of the project. */
  preferredLanguage: string
}

export interface ModelTextRequest extends ModelChoice {
  taskId?: string
  /** The model may look at the files here. */
  worktreePath?: string
  prompt?: string
  /** Stand in for an empty prompt. */
  messages?: { role: string; content: string }[]
  timeoutMs?: number
  /** Fails at the first lost connection, in place of trying again: something else will do. */
  needsNetworkAtOnce?: boolean
}

export interface LocalCommitMessageRequest extends ModelChoice {
  taskId: string
  worktreePath: string
  diffSummary: string
  preferredLanguage?: string
}

export interface LocalDailySummaryRequest extends ModelChoice {
  prompt: string
}

interface ModelAnswer {
  ok: boolean
  model: string
  provider: AgentExecutionProvider
  error?: string
}
export type ModelTextResult = ModelAnswer & { text?: string }
export type LocalCommitMessageResult = ModelAnswer & { message?: string }
