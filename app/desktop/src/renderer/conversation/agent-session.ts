import type { AgentPermissionMode } from '@quillmere/domain/agent-turn'
import type { AgentSelection } from '@quillmere/domain/selection'

export type TaskAgentStatus = 'idle' | 'connected' | 'working'

/** What this machine knows of a task's agent. */
export interface TaskAgentSession {
  taskId: string
  sessionId: string
  status: TaskAgentStatus
  worktreePath?: string
  workingBranch?: string
  model?: string
  thinkingLevel?: string
  selection?: AgentSelection
  permissionMode?: AgentPermissionMode
  runtime?: 'preview' | 'codex-app-server'
  codexThreadId?: string
  createdAt: string
  updatedAt: string
}
