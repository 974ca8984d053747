import type { TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import type { Handlers } from '../../bridge/contract.ts'
import { getTaskFileDiff } from './files/diff.ts'
import { listTaskFiles, readTaskImageFile, readTaskTextFile } from './files/preview.ts'
import { getTaskGitInfo } from './git/info.ts'
import { listProjectGitCommits, listTaskGitCommits } from './git/log.ts'
import { getTaskGitChangeSnapshot, summarizeTaskGitChanges } from './git/snapshot.ts'
import { loggedRequest } from './logged-request.ts'
import { bindingFields } from './request-summaries.ts'

const ids = ({ taskBinding }: TaskWorkspaceRequest) => ({
  taskId: taskBinding?.taskId,
  projectId: taskBinding?.projectId,
})

/** What the page asks about a worktree and the commits of a repository. */
export const inspectionHandlers: Handlers<'workspace'> = {
  getGitInfo: loggedRequest({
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
  getGitChangeSnapshot: loggedRequest({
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
  summarizeGitChanges: loggedRequest({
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
  listGitCommits: loggedRequest({
    event: 'list_git_commits',
    level: 'debug',
    work: listTaskGitCommits,
    requestDetails: (input) => ({
      ...bindingFields(input),
      sinceIso: input.sinceIso,
      untilIso: input.untilIso,
      limit: input.limit,
    }),
    finishDetails: ({ ok, commits, truncated, error }, input) => ({
      ...ids(input),
      ok,
      count: commits.length,
      truncated,
      error,
    }),
  }),
  listProjectGitCommits: loggedRequest({
    event: 'list_project_git_commits',
    level: 'debug',
    work: listProjectGitCommits,
    requestDetails: ({ projectId, repositoryUrl, baseBranch, sinceIso, untilIso, limit }) => ({
      projectId,
      repositoryUrl,
      baseBranch,
      sinceIso,
      untilIso,
      limit,
    }),
    finishDetails: ({ ok, repositoryPath, ref, commits, truncated, error }, { projectId }) => ({
      projectId,
      ok,
      repositoryPath,
      ref,
      count: commits.length,
      truncated,
      error,
    }),
  }),
  getFileDiff: loggedRequest({
    event: 'get_file_diff',
    work: getTaskFileDiff,
    requestDetails: (input) => ({ ...bindingFields(input), filePath: input.filePath }),
    finishDetails: ({ filePath, ok, status, additions, deletions, truncated, error }, input) => ({
      ...ids(input),
      filePath,
      ok,
      status,
      additions,
      deletions,
      truncated,
      error,
    }),
  }),
  listFiles: loggedRequest({
    event: 'list_files',
    level: 'debug',
    work: listTaskFiles,
    requestDetails: (input) => ({
      ...bindingFields(input),
      directoryPath: input.directoryPath,
      cursor: input.cursor,
      limit: input.limit,
    }),
    finishDetails: ({ directoryPath, ok, entries, totalEntries, nextCursor, error }, input) => ({
      ...ids(input),
      directoryPath,
      ok,
      entryCount: entries.length,
      totalEntries,
      nextCursor,
      error,
    }),
  }),
  readTextFile: loggedRequest({
    event: 'read_text_file',
    level: 'debug',
    work: readTaskTextFile,
    requestDetails: (input) => ({
      ...bindingFields(input),
      filePath: input.filePath,
      maxBytes: input.maxBytes,
    }),
    finishDetails: ({ filePath, ok, sizeBytes, binary, error }, input) => ({
      ...ids(input),
      filePath,
      ok,
      sizeBytes,
      binary,
      error,
    }),
  }),
  readImageFile: loggedRequest({
    event: 'read_image_file',
    level: 'debug',
    work: readTaskImageFile,
    requestDetails: (input) => ({
      ...bindingFields(input),
      filePath: input.filePath,
      maxBytes: input.maxBytes,
    }),
    finishDetails: ({ filePath, ok, mimeType, sizeBytes, error }, input) => ({
      ...ids(input),
      filePath,
      ok,
      mimeType,
      sizeBytes,
      error,
    }),
  }),
}
