import type { TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import type { Handlers } from '../../../bridge/contract.ts'
import { operation } from '../operation.ts'
import { bindingFields } from '../request-summaries.ts'
import { getTaskGitInfo } from './info.ts'
import { getTaskGitChangeSnapshot, summarizeTaskGitChanges } from './snapshot.ts'

const ids = ({ taskBinding }: TaskWorkspaceRequest) => ({
  taskId: taskBinding?.taskId,
  projectId: taskBinding?.projectId,
})

/** What the page asks again and again about a worktree's Git state. */
export const inspectionHandlers: Handlers<'workspace'> = {
  getGitInfo: operation({
    event: 'get_git_info',
    level: 'debug',
    work: getTaskGitInfo,
    requestDetails: (input) => ({
      ...bindingFields(input),
      targetBranch: input.targetBranch,
      workingBranch: input.workingBranch,
    }),
    finishDetails: ({ worktreePath, targetBranch, workingBranch, changedFiles, ahead, behind }, input) => ({
      ...ids(input),
      worktreePath,
      targetBranch,
      workingBranch,
      changedFileCount: changedFiles.length,
      ahead,
      behind,
    }),
  }),
  getGitChangeSnapshot: operation({
    event: 'get_git_change_snapshot',
    level: 'debug',
    work: getTaskGitChangeSnapshot,
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({
      ...ids(input),
      ok: result.ok,
      ...(result.ok
        ? { changedFileCount: result.files.length }
        : { changedFileCount: 0, error: result.error }),
    }),
  }),
  summarizeGitChanges: operation({
    event: 'summarize_git_changes',
    level: 'debug',
    work: summarizeTaskGitChanges,
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({
      ...ids(input),
      ok: result.ok,
      ...(result.ok
        ? { changedFileCount: result.summary?.totalFiles ?? 0 }
        : { changedFileCount: 0, error: result.error }),
    }),
  }),
}
