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

export interface ModelTextRequest extends ModelChoice {
  taskId?: string
  /** The model may look at the files here. */
  worktreePath?: string
  prompt?: string
  /** Stand in for an empty prompt. */
  messages?: { role: string; content: string }[]
  timeoutMs?: number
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
