import type { AgentTaskTurnRequest } from '@quillmere/domain/agent-turn'
import { cutText } from '@quillmere/domain/text'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type {
  TaskWorkspaceBinding,
  WorkspaceSetupInput,
  WorkspaceSetupResult,
  WorkspaceValidationRequest,
} from '@quillmere/domain/workspace-records'

/** Functions that summarise requests and results for the log. The summaries contain IDs, flags, counts and lengths, but
 * no content, except for the beginning of a prompt. */

const holdsText = (text: string | undefined) => Boolean(text?.trim())

const PROMPT_PREVIEW = 1200

export const summarizeCodexTaskInput = (task: AgentTaskTurnRequest) => ({
  userId: task.userId,
  taskId: task.id,
  projectId: task.projectId,
  workflowId: task.workflowId,
  title: task.title,
  type: task.type ?? 'dev',
  worktreePath: task.worktreePath,
  workingBranch: task.workingBranch,
  promptLength: task.prompt?.length ?? 0,
  promptPreview: task.prompt ? cutText(task.prompt, PROMPT_PREVIEW) : undefined,
  hasProjectRules: holdsText(task.projectRules),
  hasWorkflowRules: holdsText(task.workflowRules),
  threadId: task.threadId,
  sessionId: task.sessionId,
  contextResumeMessageCount: task.contextResume?.messages.length ?? 0,
  contextResumeTruncated: task.contextResume?.truncated ?? false,
  contextResumeTotalCharacters: task.contextResume?.totalCharacters ?? 0,
  model: task.model,
  thinkingLevel: task.thinkingLevel,
  hasAuthToken: holdsText(task.authToken),
  permissionMode: task.permissionMode,
})

export const summarizeSetupTaskInput = (input: WorkspaceSetupInput) => ({
  projectId: input.projectId,
  projectName: input.projectName,
  repositoryUrl: input.repositoryUrl,
  workflowId: input.workflowId,
  taskId: input.taskId,
  setupMode: input.setupMode,
  taskType: input.taskType,
  targetBranch: input.targetBranch,
  workingBranch: input.workingBranch,
  ...setupPath(input),
  model: input.model,
  thinkingLevel: input.thinkingLevel,
})

/** Returns the folder that the user has chosen for a set-up. The name of the field depends on the set-up mode. */
export function setupPath(input: WorkspaceSetupInput) {
  if (input.setupMode === 'managed-clone') return { projectRoot: input.projectRoot }
  return input.setupMode === 'existing-repo' ? { existingRepoPath: input.existingRepoPath } : {}
}

export const summarizeSetupTaskResult = (input: WorkspaceSetupInput, result: WorkspaceSetupResult) => ({
  projectId: input.projectId,
  workflowId: input.workflowId,
  taskId: input.taskId,
  ok: result.ok,
  stepCount: result.steps.length,
  error: result.error,
  worktreePath: result.taskBinding?.worktreePath,
  baseBranch: result.taskBinding?.baseBranch,
  workingBranch: result.taskBinding?.workingBranch,
})

export const summarizeValidateTaskInput = (input: WorkspaceValidationRequest) => ({
  projectId: input.taskBinding?.projectId,
  workflowId: input.taskBinding?.workflowId,
  taskId: input.taskBinding?.taskId,
  repositoryUrl: input.repositoryUrl,
  targetBranch: input.targetBranch,
  workingBranch: input.workingBranch,
  hasTaskBinding: Boolean(input.taskBinding),
  worktreePath: bindingWorktreePath(input.taskBinding) || undefined,
})

/** Returns the fields with which the log entry of every request about a task's worktree begins. */
export const bindingFields = ({ taskBinding }: { taskBinding?: TaskWorkspaceBinding }) => ({
  taskId: taskBinding?.taskId,
  projectId: taskBinding?.projectId,
  worktreePath: bindingWorktreePath(taskBinding) || undefined,
})
