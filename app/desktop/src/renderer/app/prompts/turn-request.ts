import type { AgentTaskTurnRequest } from '@quillmere/domain/agent-turn'
import type { AuthSession } from '@quillmere/domain/cloud-records'
import { DEFAULT_AGENT_PERMISSION_MODE } from '@quillmere/domain/permission-mode'
import type { PersistedAgentSelectionResult } from '@quillmere/domain/selection'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { QueuedTaskRequest } from '../../turns/records.ts'

const PREVIEW_LENGTH = 1200

export const buildTurnRequest = (
  { user, session }: AuthSession,
  binding: TaskWorkspaceBinding,
  { id, task, context }: QueuedTaskRequest,
  { selection, legacy }: Extract<PersistedAgentSelectionResult, { ok: true }>,
  conversation: Pick<
    AgentTaskTurnRequest,
    'prompt' | 'promptContext' | 'threadId' | 'sessionId' | 'contextResume' | 'missedMessages' | 'detachedAt'
  >,
): AgentTaskTurnRequest => ({
  userId: user.id,
  authToken: session.token,
  id: task.id,
  promptId: id,
  projectId: task.projectId,
  workflowId: task.workflowId,
  title: task.title,
  type: task.type ?? 'dev',
  worktreePath: bindingWorktreePath(binding),
  location: binding.location,
  workingBranch: binding.workingBranch,
  permissionMode: binding.permissionMode ?? DEFAULT_AGENT_PERMISSION_MODE,
  ...legacy,
  selection,
  ...context,
  ...conversation,
})

/** Returns the details of a turn that are logged. They do not include the prompt's text. */
export const describeTurnRequest = (request: AgentTaskTurnRequest, { attachments }: QueuedTaskRequest) => ({
  taskId: request.id,
  projectId: request.projectId,
  workflowId: request.workflowId,
  worktreePath: request.worktreePath,
  workingBranch: request.workingBranch,
  model: request.model,
  thinkingLevel: request.thinkingLevel,
  permissionMode: request.permissionMode,
  threadId: request.threadId,
  sessionId: request.sessionId,
  contextResumeMessageCount: request.contextResume?.messages.length ?? 0,
  contextResumeTruncated: request.contextResume?.truncated ?? false,
  promptLength: request.prompt.length,
  promptPreview: request.prompt.slice(0, PREVIEW_LENGTH),
  attachments: attachments.map(({ localPath: _, ...attachment }) => attachment),
})
