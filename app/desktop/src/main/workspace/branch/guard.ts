import { formatGitOperationStateLabel, gitOperationLabel } from '@quillmere/domain/git-operation'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { readWorktree } from '../git/look.ts'

/** Fails unless a worktree is clean and no operation is paused in it. */
export async function assertCleanWorktreeForSync(
  location: WorkspaceLocation,
  path: string,
  actionLabel = 'Sync',
): Promise<void> {
  const { status, operation } = await readWorktree(location, path)
  if (operation?.conflictedFiles.length) throw new Error(formatGitOperationStateLabel(operation))
  if (operation)
    throw new Error(
      `${gitOperationLabel(operation.kind)} is already in progress. Finish or abort it before starting ${actionLabel}.`,
    )
  if (status.entries.length > 0)
    throw new Error(`Commit, stash, or discard current changes before ${actionLabel}.`)
}
