import type {
  WorkspaceValidationRequest,
  WorkspaceValidationResult,
} from '@quillmere/domain/workspace-records'
import { gitLocalBranchExists } from '../git/refs.ts'
import { logSteps, withSteps } from '../git/steps.ts'
import { worktreeOf } from '../location.ts'
import { summarizeValidateTaskInput } from '../request-summaries.ts'
import { fetchOrigin } from './repository.ts'
import { validateWorktree } from './validate.ts'
import { ensureWorktreeBranch } from './worktree.ts'

/** Takes a task's worktree to another branch. The old one stays as it is. */
export const changeTaskBranch = (input: WorkspaceValidationRequest): Promise<WorkspaceValidationResult> =>
  withSteps<WorkspaceValidationResult>(
    {
      fallback: 'The working branch could not be changed.',
      describe: (_, message) => ({ message, answer: { status: 'broken' } }),
    },
    async () => {
      logSteps({ operation: 'change-branch', ...summarizeValidateTaskInput(input) })
      const { taskBinding } = input
      const branch = input.workingBranch?.trim()
      if (!taskBinding || !branch) throw new Error('Workspace is not configured.')
      const place = worktreeOf(taskBinding)
      await validateWorktree(place, '')
      const { taskId, baseBranch } = taskBinding
      // Others may have made or deleted it since.
      if (!(await gitLocalBranchExists(place, branch))) await fetchOrigin(place)
      const paused = await ensureWorktreeBranch(place, branch, taskId, baseBranch)
      if (paused) throw new Error(`${paused} Finish or abort it before you change the working branch.`)
      const updatedAt = new Date().toISOString()
      return { status: 'ready', taskBinding: { ...taskBinding, workingBranch: branch, updatedAt } }
    },
  )
