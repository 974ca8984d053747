import { bindingWorktreePath } from '@quillmere/domain/workspace-location'
import type {
  WorkspaceSetupInput,
  WorkspaceValidationRequest,
  WorkspaceValidationResult,
} from '@quillmere/domain/workspace-records'
import type { Handlers } from '../../bridge/contract.ts'
import { branchHandlers } from './branch/handlers.ts'
import { inspectionHandlers } from './inspection-handlers.ts'
import { loggedRequest } from './logged-request.ts'
import {
  bindingFields,
  summarizeSetupTaskInput,
  summarizeSetupTaskResult,
  summarizeValidateTaskInput,
} from './request-summaries.ts'
import {
  detectWorkspaceDirectory,
  listRemoteWorkspaceDirectories,
  validateRemoteWorkspaceDirectory,
  validateRemoteWorkspacePath,
} from './setup/detect.ts'
import { cancelSetupTask, setUpTask, startSetupTask } from './setup/jobs.ts'
import { prepareProjectRepository } from './setup/prepare.ts'
import { validateTaskCreateWorkspace, validateTaskGitWorkspace } from './setup/validate.ts'
import { testRemoteSsh } from './ssh.ts'
import { listTaskWiki, readTaskWikiFile } from './task-wiki/read.ts'
import { isAtWork } from './worktree-work.ts'

/** A step on the way looks like a fault. While somebody works there, what was known last still holds. */
async function validateUnlessAtWork(input: WorkspaceValidationRequest): Promise<WorkspaceValidationResult> {
  const { taskBinding } = input
  const isBusy = () => taskBinding && isAtWork({ ...taskBinding, path: bindingWorktreePath(taskBinding) })
  const known = taskBinding?.setupStatus === 'ready'
  const result = isBusy() ? undefined : await validateTaskGitWorkspace(input)
  if (result?.ok || (result && !(known && isBusy()))) return result
  return { ok: known, status: known ? 'ready' : 'broken', steps: [], taskBinding }
}

/** One row for each operation of the bridge's group workspace. */
export const workspaceHandlers: Handlers<'workspace'> = {
  ...branchHandlers,
  ...inspectionHandlers,
  startSetupTask,
  cancelSetupTask,
  setupTask: loggedRequest({
    event: 'setup_task',
    work: (input: WorkspaceSetupInput) => setUpTask(input),
    requestDetails: summarizeSetupTaskInput,
    finishDetails: (result, input) => summarizeSetupTaskResult(input, result),
  }),
  validateTask: loggedRequest({
    event: 'validate_task',
    work: validateUnlessAtWork,
    requestDetails: summarizeValidateTaskInput,
    finishDetails({ ok, status, steps, error, taskBinding }, input) {
      const { taskId, projectId, worktreePath } = bindingFields(input)
      const path = taskBinding?.worktreePath ?? worktreePath
      return { taskId, projectId, ok, status, stepCount: steps.length, error, worktreePath: path }
    },
  }),
  validateTaskCreate: loggedRequest({
    event: 'validate_task_create',
    work: validateTaskCreateWorkspace,
    requestDetails: summarizeSetupTaskInput,
    finishDetails: ({ ok, normalizedWorkingBranch, steps, error }, { taskId, projectId }) => ({
      taskId,
      projectId,
      ok,
      normalizedWorkingBranch,
      stepCount: steps.length,
      error,
    }),
  }),
  prepareProjectRepository: loggedRequest({
    event: 'prepare_project_repository',
    work: prepareProjectRepository,
    requestDetails: ({ repositoryUrl, projectName }) => ({ repositoryUrl, projectName }),
    finishDetails: ({ ok, initialized, branch, branches, error }, { repositoryUrl }) => ({
      repositoryUrl,
      ok,
      initialized,
      branch,
      branchCount: branches.length,
      error,
    }),
  }),
  testRemoteSsh: loggedRequest({
    event: 'remote_ssh_test',
    work: testRemoteSsh,
    requestDetails: ({ target }) => ({ target }),
    finishDetails: ({ ok, error }, { target }) => ({ target, ok, error }),
  }),
  listRemoteDirectories: loggedRequest({
    event: 'remote_list_directories',
    work: listRemoteWorkspaceDirectories,
    requestDetails: ({ target, path }) => ({ target, path }),
    finishDetails: ({ path, ok, entries, error }, { target }) => ({
      target,
      path,
      ok,
      entryCount: entries.length,
      error,
    }),
  }),
  validateRemoteDirectory: loggedRequest({
    event: 'remote_validate_directory',
    work: validateRemoteWorkspaceDirectory,
    requestDetails: ({ target, path, mode }) => ({ target, path, mode }),
    finishDetails: ({ path, ok, error }, { target }) => ({ target, path, ok, error }),
  }),
  validateRemotePath: loggedRequest({
    event: 'remote_validate_path',
    work: validateRemoteWorkspacePath,
    requestDetails: ({ target, path }) => ({ target, path }),
    finishDetails: ({ path, ok, error }, { target }) => ({ target, path, ok, error }),
  }),
  detectDirectory: loggedRequest({
    event: 'detect_directory',
    work: detectWorkspaceDirectory,
    requestDetails: ({ location, path, repositoryUrl }) => ({
      locationKind: location?.kind ?? 'local',
      sshTarget: location?.kind === 'ssh' ? location.target : undefined,
      path,
      repositoryUrl,
    }),
    finishDetails: ({ ok, path, setupMode, clonePath, error }) => ({ ok, path, setupMode, clonePath, error }),
  }),
  listWiki: loggedRequest({
    event: 'list_wiki',
    level: 'debug',
    work: listTaskWiki,
    requestDetails: bindingFields,
    finishDetails: ({ ok, entries, error }, { taskBinding }) => ({
      taskId: taskBinding?.taskId,
      projectId: taskBinding?.projectId,
      ok,
      entryCount: entries.length,
      error,
    }),
  }),
  readWikiFile: loggedRequest({
    event: 'read_wiki_file',
    level: 'debug',
    work: readTaskWikiFile,
    requestDetails: (input) => ({
      ...bindingFields(input),
      filePath: input.filePath,
      maxBytes: input.maxBytes,
    }),
    finishDetails: ({ filePath, ok, sizeBytes, binary, error }, { taskBinding }) => ({
      taskId: taskBinding?.taskId,
      projectId: taskBinding?.projectId,
      filePath,
      ok,
      sizeBytes,
      binary,
      error,
    }),
  }),
}
