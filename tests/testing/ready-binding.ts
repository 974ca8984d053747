import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

/** What the page keeps of a task whose worktree is ready. */
export const readyBinding = (
  ids: Pick<TaskWorkspaceBinding, 'taskId' | 'projectId' | 'workflowId'>,
  worktreePath: string,
): TaskWorkspaceBinding => ({
  ...ids,
  setupMode: 'git-worktree',
  repoPath: worktreePath,
  worktreePath,
  workingBranch: 'main',
  baseBranch: 'main',
  gitStorePath: '',
  setupStatus: 'ready',
  model: 'gpt-5.6-sol-zevavaduvu',
  thinkingLevel: 'high',
  permissionMode: 'full-access',
  codexStatus: 'idle',
  updatedAt: new Date().toISOString(),
})
