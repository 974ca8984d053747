import type { SetupStep } from '@quillmere/domain/workspace-records'
import { gitAt } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { taskBranchBackupRef } from './plans.ts'
import type { TaskPlace } from './task-worktree.ts'

/** Keeps a commit, HEAD if none is named, that an operation is about to take off its branch. */
export async function keepHead(
  { location, path }: TaskPlace,
  taskId: string | undefined,
  steps: SetupStep[],
  commit = 'HEAD',
  backupRef = taskBranchBackupRef(taskId),
): Promise<void> {
  pushStep(steps, 'info', `Creating backup ref ${backupRef}...`, 'creating-worktree')
  await gitAt(location, path, ['update-ref', backupRef, commit])
}

/** Every Git brings a shell, also where the system has none. An index of its own leaves the conflicts as they are, and
 * nobody need have told Git who they are. */
const keepScript = `!f() {
  index=$(git rev-parse --git-path quillmere-backup-index) &&
  cp "$(git rev-parse --git-path index)" "$index" &&
  export GIT_INDEX_FILE="$index" &&
  export GIT_AUTHOR_NAME=Quillmere GIT_AUTHOR_EMAIL=backup@localhost &&
  export GIT_COMMITTER_NAME=Quillmere GIT_COMMITTER_EMAIL=backup@localhost &&
  git add -u &&
  tree=$(git write-tree) &&
  commit=$(git commit-tree -p HEAD -m "$2" "$tree") &&
  git update-ref "$1" "$commit"
  code=$?
  rm -f "$index"
  return $code
}; f`

/** Keeps HEAD and, in a commit on top of it, every tracked file as it lies in the worktree. */
export async function keepWorktree(
  { location, path }: TaskPlace,
  taskId: string | undefined,
  steps: SetupStep[],
): Promise<void> {
  const backupRef = taskBranchBackupRef(taskId)
  pushStep(steps, 'info', `Creating backup ref ${backupRef}...`, 'creating-worktree')
  await gitAt(location, path, ['-c', `alias.keep=${keepScript}`, 'keep', backupRef, 'Kept before an abort'])
}
