import type { GitOperationResult, TaskBranchRequest } from '@quillmere/domain/workspace-records'
import { parseCommitSummaries, summaryArgs } from '../git/info.ts'
import { gitChangeAt } from '../git/locks.ts'
import { storeStoppedPush } from '../git/paused.ts'
import { gitQueryAll } from '../git/query.ts'
import { readShortHead } from '../git/refs.ts'
import { pushStep, throwIfStopped, withSteps } from '../git/steps.ts'
import { backUpHead } from './backup.ts'
import { assertCleanWorktreeForSync, moveCleanWorktree } from './guard.ts'
import { assertNoIgnoredFileLost, ignoredFilesArgs } from './ignored-files.ts'
import { targetNames, taskBranchBackupRef } from './plans.ts'
import { updateSubmodules } from './submodules.ts'
import { fetchTarget, targetHeadArgs } from './target.ts'
import { requireTaskWorktreePath } from './task-worktree.ts'

const action = 'Replace Branch'

/** Makes the task's branch equal to a branch of origin. The task's commits are saved under a backup ref. */
export async function replaceTaskBranchFromRemote(input: TaskBranchRequest): Promise<GitOperationResult> {
  const { taskBinding } = input
  const { targetRemoteBranch, targetBranch } = targetNames(input.targetRemoteBranch)
  const backupRef = taskBranchBackupRef(taskBinding?.taskId)
  const resetRef = `refs/remotes/${targetRemoteBranch}`
  const describe = (_: unknown, message: string) => ({ message, answer: { targetRemoteBranch } })
  return withSteps<GitOperationResult>({ fallback: `${action} failed.`, describe }, async () => {
    const worktree = await requireTaskWorktreePath(taskBinding, 'replace-branch', { targetRemoteBranch })
    pushStep('info', 'Checking task worktree status...', 'validating')
    const clean = await assertCleanWorktreeForSync(worktree, taskBinding, action)
    const { originalHead } = clean

    pushStep('info', 'Fetching origin...', 'fetching')
    const isThere = await fetchTarget(worktree, targetBranch, clean)
    const [targetHead, replaced, integrated, ...ignoredFiles] = await gitQueryAll(worktree, [
      targetHeadArgs(targetBranch),
      summaryArgs(`${resetRef}..HEAD`),
      summaryArgs(`HEAD..${resetRef}`),
      ...ignoredFilesArgs(resetRef),
    ])
    if (!isThere || !targetHead) throw new Error(`Remote branch ${targetRemoteBranch} was not found.`)
    await assertNoIgnoredFileLost(worktree, targetRemoteBranch, action, ignoredFiles)
    await backUpHead(worktree, taskBinding?.taskId, 'HEAD', backupRef)
    throwIfStopped()
    // Check again: the fetch can take minutes, and the user may have changed files meanwhile.
    const { changedSubmodules } = await assertCleanWorktreeForSync(worktree, taskBinding, action)
    pushStep('info', `Replacing task branch content from ${targetRemoteBranch}...`, 'creating-worktree')
    // In a clean worktree, `--keep` does the same as `--hard`, with one difference: if the user has hidden changed
    // files from Git (`update-index --assume-unchanged`), it stops instead of overwriting them. It would also stop at
    // a file whose modification time alone has changed, so refresh the index first.
    await gitChangeAt(worktree, ['update-index', '--ignore-submodules', '--refresh'])
    await moveCleanWorktree(worktree, taskBinding?.taskId, ['reset', '--quiet', '--keep', resetRef], resetRef)
    await storeStoppedPush(worktree)
    await updateSubmodules(worktree, changedSubmodules)
    const finalHead = await readShortHead(worktree)
    pushStep('success', `Task branch replaced from ${targetRemoteBranch}.`, 'ready')
    const commits = {
      replaced: parseCommitSummaries(replaced),
      integrated: parseCommitSummaries(integrated),
    }
    return { targetRemoteBranch, originalHead, finalHead, backupRef, commits }
  })
}
