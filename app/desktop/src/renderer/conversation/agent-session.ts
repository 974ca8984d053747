import { type AgentPermissionMode, DEFAULT_AGENT_PERMISSION_MODE } from '@quillmere/domain/permission-mode'
import type { AgentSelection } from '@quillmere/domain/selection'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

export const taskAgentStatuses = ['idle', 'connected', 'working'] as const
export type TaskAgentStatus = (typeof taskAgentStatuses)[number]
export const taskAgentRuntimes = ['preview', 'codex-app-server'] as const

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
  runtime?: (typeof taskAgentRuntimes)[number]
  codexThreadId?: string
  /** The cloud lacks something of the conversation. */
  unsent?: true
  createdAt: string
  updatedAt: string
}

export function newSession(taskId: string): TaskAgentSession {
  const now = new Date()
  const random = Math.random().toString(36).slice(2, 8)
  return {
    taskId,
    sessionId: `local-${taskId}-${now.getTime().toString(36)}-${random}`,
    status: 'idle',
    createdAt: now.toISOString(),
    updatedAt: now.toISOString(),
  }
}

/** Without a binding nothing is known, and a session keeps what it has. */
export const sessionRuntimeFields = (
  binding: TaskWorkspaceBinding | null | undefined,
): Partial<TaskAgentSession> =>
  binding
    ? {
        worktreePath: binding.worktreePath,
        workingBranch: binding.workingBranch,
        model: binding.model,
        thinkingLevel: binding.thinkingLevel,
        selection: binding.selection,
        permissionMode: binding.permissionMode ?? DEFAULT_AGENT_PERMISSION_MODE,
        runtime: binding.codexThreadId ? 'codex-app-server' : 'preview',
        codexThreadId: binding.codexThreadId,
      }
    : {}

const comparedFields = [
  'status',
  'worktreePath',
  'workingBranch',
  'model',
  'thinkingLevel',
  'permissionMode',
  'runtime',
  'codexThreadId',
  'unsent',
] as const

/** The very same session when the changes alter nothing that matters. */
export function changeSession(
  session: TaskAgentSession,
  changes: Partial<TaskAgentSession>,
): TaskAgentSession {
  const changed = { ...session, ...changes }
  return comparedFields.every((field) => changed[field] === session[field])
    ? session
    : { ...changed, updatedAt: new Date().toISOString() }
}
