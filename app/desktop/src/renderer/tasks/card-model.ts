import type { Task } from '@quillmere/domain/cloud-records'
import type { TaskGitInfo, TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import { ofTask } from '../lib/task-map.ts'
import { LABEL_TEXT } from './labels.ts'
import {
  type BranchDiffKind,
  getBranchDiffKind,
  getTaskAttentionState,
  type TaskAttentionContext,
  type TaskAttentionState,
} from './rules.ts'

/** How the branch of a task stands against its target branch. */
export interface BranchDiffLabel {
  kind: BranchDiffKind | 'conflict'
  text: string
  targetBranch: string
}

/** What the page knows beside the tasks themselves; records by task id. */
export interface TaskListContext extends TaskAttentionContext {
  activeTaskId: string
  taskGitInfo: Readonly<Record<string, TaskGitInfo>>
  taskWorkspaceBindings: Readonly<Record<string, TaskWorkspaceBinding>>
  openMenuTaskId: string | null
}

export interface TaskListItemViewModel {
  task: Task
  active: boolean
  branchDiffLabel?: BranchDiffLabel
  /** Its worktree lies on an SSH host. */
  remote: boolean
  attentionState: TaskAttentionState
  menuOpen: boolean
  branchCopied: boolean
}

/** What one card shows. `copiedBranchTaskId` is empty unless a branch name was just copied. */
export const buildTaskListItemViewModel = (
  task: Task,
  context: TaskListContext,
  copiedBranchTaskId = '',
): TaskListItemViewModel => ({
  task,
  active: task.id === context.activeTaskId,
  branchDiffLabel: getBranchDiffLabel(ofTask(context.taskGitInfo, task.id)),
  remote: ofTask(context.taskWorkspaceBindings, task.id)?.location?.kind === 'ssh',
  attentionState: getTaskAttentionState(task, context),
  menuOpen: task.id === context.openMenuTaskId,
  branchCopied: task.id === copiedBranchTaskId,
})

/** Nothing without a worktree: there is no branch yet that could be in step with another. */
export function getBranchDiffLabel(gitInfo: TaskGitInfo | undefined): BranchDiffLabel | undefined {
  if (!gitInfo || gitInfo.targetExists === undefined) return undefined
  const kind = gitInfo.operationState?.conflictedFiles.length ? 'conflict' : getBranchDiffKind(gitInfo)
  return { kind, text: LABEL_TEXT[kind], targetBranch: gitInfo.targetBranch }
}
