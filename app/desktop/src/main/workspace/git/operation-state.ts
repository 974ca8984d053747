import type { GitOperationState, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { lookAtWorktree } from './look.ts'

/** The operation that stopped half-way in a worktree, if any. Never fails. */
export const readGitOperationState = async (
  location: WorkspaceLocation,
  worktreePath: string,
  fallbackBranch = '',
): Promise<GitOperationState | undefined> =>
  (await lookAtWorktree(location, worktreePath, [], fallbackBranch))?.operation
