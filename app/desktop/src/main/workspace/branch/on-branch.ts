import type { GitWork } from '@quillmere/domain/work-records'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import { doWork } from '../worktree-work.ts'

/** Does a Git operation while everybody else stays out of the worktree. "reads" lets them in. */
export const onBranch =
  <Input extends TaskWorkspaceRequest, Result extends NonNullable<GitWork['result']>>(
    work: (input: Input, change: (changes: Partial<GitWork>) => void) => Promise<Result>,
    manner?: 'reads',
  ) =>
  async (input: Input): Promise<Result> => {
    const { taskBinding, operation } = input
    // The work says itself that there is no worktree.
    if (!taskBinding) return work(input, () => {})
    const { taskId, projectId, workflowId, location } = taskBinding
    const path = bindingWorktreePath(taskBinding)
    const result = await doWork<GitWork>(
      {
        record: { kind: 'git', operation },
        place: { taskId, projectId, workflowId, location, path },
        manner,
        keep: operation !== undefined,
        failed: (error) => ({ ok: false, steps: [], error }),
      },
      (_, change) => work(input, change),
    )
    return result as Result
  }
