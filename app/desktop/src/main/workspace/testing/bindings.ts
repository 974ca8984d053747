import { appendFileSync } from 'node:fs'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { clone, createOrigin, git } from './repositories.ts'

/** Returns the stored record of a task ("binding") whose worktree has the given path. */
export const bindingOf = (worktreePath: string, location?: WorkspaceLocation): TaskWorkspaceBinding => ({
  taskId: 'task_1',
  projectId: 'project_1',
  workflowId: 'workflow_1',
  setupMode: 'existing-repo',
  location,
  worktreePath,
  workingBranch: 'task',
  baseBranch: 'main',
  gitStorePath: '',
  setupStatus: 'ready',
  model: '',
  thinkingLevel: '',
  permissionMode: 'auto',
  codexStatus: 'idle',
  updatedAt: '',
})

/** Creates a task's worktree on the branch "task", inside the user's checkout of an origin. */
export function taskWorktree(files?: Record<string, string>) {
  const origin = createOrigin(files)
  const checkout = clone(origin)
  const worktree = `${checkout}/.worktrees/task`
  appendFileSync(`${checkout}/.git/info/exclude`, '/.worktrees/\n')
  git(checkout, 'worktree', 'add', '-q', '-b', 'task', worktree, 'origin/main')
  return { origin, checkout, worktree, taskBinding: bindingOf(worktree) }
}
