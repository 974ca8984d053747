import type { TaskOperation } from '@quillmere/domain/task-operation'
import type { GitWork } from '@quillmere/domain/work-records'
import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import { mustEnd } from '../../shell/quit.ts'
import { doWork } from '../worktree-work.ts'

export type ReportOperation = (changes: Partial<TaskOperation>) => void

/** Does a Git operation while everybody else stays out of the worktree; "reads" lets them in. The page's card gets its
 * steps as they come, and what the work reports. */
export const onBranch =
  <Input extends TaskWorkspaceRequest, Result extends NonNullable<GitWork['result']>>(
    work: (input: Input, report: ReportOperation) => Promise<Result>,
    manner?: 'reads',
  ) =>
  async (input: Input): Promise<Result> => {
    const { taskBinding, operation } = input
    // The work says itself that there is no worktree.
    if (!taskBinding) return work(input, () => {})
    const { taskId, projectId, workflowId, location } = taskBinding
    const path = bindingWorktreePath(taskBinding)
    const cancel = new AbortController()
    const working = doWork<GitWork>(
      {
        id: operation?.operationId,
        record: { kind: 'git', operation },
        place: { taskId, projectId, workflowId, location, path },
        manner,
        cancel,
        keep: operation !== undefined,
        failed: (error) => ({ ok: false, steps: [], error }),
      },
      (record, change) =>
        work(input, (changes) => {
          if (record.operation) change({ operation: { ...record.operation, ...changes } })
        }),
    )
    // On quitting, what still waits for a hook or the network is stopped. What moves files comes to its end.
    const done = mustEnd({
      isPatient: true,
      async end() {
        cancel.abort()
        await working.catch(() => {})
      },
      force() {},
    })
    return (await working.finally(done)) as Result
  }
