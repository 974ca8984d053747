import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'

export const bindingOf = (
  taskId: string,
  more: Partial<TaskWorkspaceBinding> = {},
): TaskWorkspaceBinding => ({
  taskId,
  projectId: 'project',
  workflowId: 'workflow',
  setupMode: 'git-worktree',
  repoPath: '/home/ann/task',
  worktreePath: '/home/ann/task',
  workingBranch: 'task/fix',
  baseBranch: 'origin/main',
  gitStorePath: '/home/ann/.git',
  setupStatus: 'ready',
  model: 'model',
  thinkingLevel: 'high',
  permissionMode: 'full-access',
  codexStatus: 'idle',
  updatedAt: '2027-01-01T10:00:00.000Z',
  ...more,
})
