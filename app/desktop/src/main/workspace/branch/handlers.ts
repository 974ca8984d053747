import type {
  GitOperationResult,
  RemoteBranchList,
  TaskWorkspaceRequest,
} from '@quillmere/domain/workspace-records'
import type { Handlers } from '../../../bridge/contract.ts'
import { loggedRequest } from '../logged-request.ts'
import { bindingFields, summarizeValidateTaskInput } from '../request-summaries.ts'
import { changeTaskBranch } from '../setup/change-branch.ts'
import { abortGitOperation } from './abort.ts'
import { prepareTaskCommit } from './commit.ts'
import { forcePushTaskWorkspace } from './force-push.ts'
import { onBranch } from './on-branch.ts'
import {
  fetchTaskRemoteBranches,
  listProjectRemoteBranches,
  listTaskRemoteBranches,
} from './remote-branches.ts'
import { replaceTaskBranchFromRemote } from './replace.ts'
import { resetTaskChanges } from './reset.ts'
import { syncMergeTaskWorkspace } from './sync.ts'

const pausedFields = ({ operationState }: GitOperationResult) => ({
  operationKind: operationState?.kind,
  conflictedFileCount: operationState?.conflictedFiles.length,
})
const endFields = ({ steps, error }: GitOperationResult) => ({ stepCount: steps.length, error })
const taskId = ({ taskBinding }: TaskWorkspaceRequest) => taskBinding?.taskId
const branchFields = ({ ok, branches, error }: RemoteBranchList) => ({
  ok,
  branchCount: branches.length,
  error,
})

export const branchHandlers: Handlers<'workspace'> = {
  prepareTaskCommit: loggedRequest({
    event: 'prepare_task_commit',
    work: prepareTaskCommit,
    requestDetails: bindingFields,
    finishDetails: ({ ok, changedFiles, error }, input) => ({
      taskId: taskId(input),
      ok,
      changedFileCount: changedFiles.length,
      error,
    }),
  }),
  resetTaskChanges: loggedRequest({
    event: 'reset_task_changes',
    level: 'warn',
    work: onBranch(resetTaskChanges),
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({
      taskId: taskId(input),
      ok: result.ok,
      changedFileCount: result.changedFiles?.length,
      ...endFields(result),
    }),
  }),
  syncMergeTask: loggedRequest({
    event: 'sync_merge_task',
    work: onBranch(syncMergeTaskWorkspace),
    requestDetails: (input) => ({
      ...bindingFields(input),
      targetRemoteBranch: input.targetRemoteBranch,
      push: input.push,
    }),
    finishDetails: (result, input) => ({
      taskId: taskId(input),
      ok: result.ok,
      rebased: result.rebased,
      pushed: result.pushed,
      targetRemoteBranch: result.targetRemoteBranch,
      ...pausedFields(result),
      ...endFields(result),
    }),
  }),
  forcePushTask: loggedRequest({
    event: 'force_push_task',
    level: 'warn',
    finishLevel: 'warn',
    work: onBranch(forcePushTaskWorkspace),
    requestDetails: (input) => ({ ...bindingFields(input), targetRemoteBranch: input.targetRemoteBranch }),
    finishDetails: (result, input) => ({
      taskId: taskId(input),
      ok: result.ok,
      targetRemoteBranch: result.targetRemoteBranch,
      originalRemoteHead: result.originalRemoteHead,
      finalHead: result.finalHead,
      backupRef: result.backupRef,
      ...endFields(result),
    }),
  }),
  replaceTaskBranch: loggedRequest({
    event: 'replace_task_branch',
    level: 'warn',
    work: onBranch(replaceTaskBranchFromRemote),
    requestDetails: (input) => ({ ...bindingFields(input), targetRemoteBranch: input.targetRemoteBranch }),
    finishDetails: (result, input) => ({
      taskId: taskId(input),
      ok: result.ok,
      targetRemoteBranch: result.targetRemoteBranch,
      originalHead: result.originalHead,
      finalHead: result.finalHead,
      backupRef: result.backupRef,
      ...endFields(result),
    }),
  }),
  changeTaskBranch: loggedRequest({
    event: 'change_task_branch',
    work: onBranch(changeTaskBranch),
    requestDetails: summarizeValidateTaskInput,
    finishDetails: (result, input) => ({ taskId: taskId(input), ok: result.ok, ...endFields(result) }),
  }),
  abortGitOperation: loggedRequest({
    event: 'abort_git_operation',
    level: 'warn',
    work: onBranch(abortGitOperation),
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({
      taskId: taskId(input),
      ok: result.ok,
      ...pausedFields(result),
      ...endFields(result),
    }),
  }),
  listRemoteBranches: loggedRequest({
    event: 'list_remote_branches',
    work: listTaskRemoteBranches,
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({ taskId: taskId(input), ...branchFields(result) }),
  }),
  fetchRemoteBranches: loggedRequest({
    event: 'fetch_remote_branches',
    work: onBranch(fetchTaskRemoteBranches, 'reads'),
    requestDetails: bindingFields,
    finishDetails: (result, input) => ({ taskId: taskId(input), ...branchFields(result) }),
  }),
  listProjectRemoteBranches: loggedRequest({
    event: 'list_project_remote_branches',
    work: listProjectRemoteBranches,
    requestDetails: ({ repositoryUrl, existingRepoPath }) => ({ repositoryUrl, existingRepoPath }),
    finishDetails: branchFields,
  }),
}
