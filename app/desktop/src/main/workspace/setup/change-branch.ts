import type { GitOperationResult, TaskBranchChange } from '@quillmere/domain/workspace-records'
import { describeConflicts } from '../branch/task-worktree.ts'
import { readGitOperationState } from '../git/inspect.ts'
import { gitLocalBranchExists } from '../git/refs.ts'
import { logSteps, pushStep, withSteps } from '../git/steps.ts'
import { type LocatedPath, worktreeOf } from '../location.ts'
import { fetchOrigin } from './repository.ts'
import { validateWorktree } from './validate.ts'
import { ensureWorktreeBranch } from './worktree.ts'

/** Checks out another branch in a task's worktree, or the task's own branch again if HEAD is detached. The old branch
 * is not changed. */
export function changeTaskBranch(input: TaskBranchChange): Promise<GitOperationResult> {
  const { taskBinding } = input
  let worktree: LocatedPath | undefined
  const describe = (error: unknown, text: string) => describeConflicts(error, text, worktree, taskBinding)
  return withSteps<GitOperationResult>(
    { fallback: 'The working branch could not be changed.', describe },
    async () => {
      const workingBranch = input.workingBranch.trim()
      if (!taskBinding || !workingBranch) throw new Error('Workspace is not configured.')
      const { taskId, projectId, baseBranch } = taskBinding
      worktree = worktreeOf(taskBinding)
      logSteps({ operation: 'change-branch', taskId, projectId, worktreePath: worktree.path, workingBranch })
      await validateWorktree(worktree, '', taskBinding.workingBranch)
      // Fetch first: a colleague may have created or deleted the branch since the last fetch.
      if (!(await gitLocalBranchExists(worktree, workingBranch))) await fetchOrigin(worktree)
      const former = `refs/heads/${taskBinding.workingBranch}`
      const base = (await gitLocalBranchExists(worktree, taskBinding.workingBranch)) ? former : baseBranch
      const { paused, backupRef } = await ensureWorktreeBranch(worktree, workingBranch, taskId, base)
      if (paused) throw new Error(`${paused} Finish or abort it before you change the working branch.`)
      // Git carries the uncommitted changes over to the new branch. It reports success even if they conflict with the
      // files of that branch.
      if (await readGitOperationState(worktree))
        throw new Error('The changes that came along have conflicts.')
      pushStep('success', `The worktree is on ${workingBranch}.`, 'ready')
      return {
        taskBinding: { ...taskBinding, workingBranch, updatedAt: new Date().toISOString() },
        ...(backupRef && { backupRef }),
      }
    },
  )
}
