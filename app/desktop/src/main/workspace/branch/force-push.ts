import { formatPathList } from '@quillmere/domain/text'
import type { GitOperationResult, TaskBranchRequest } from '@quillmere/domain/workspace-records'
import { askGit } from '../git/ask.ts'
import { fetchOriginBranch } from '../git/fetch.ts'
import { parseCommitSummaries, summaryArgs } from '../git/info.ts'
import { assertOriginSettled } from '../git/origin.ts'
import { gitAt, gitQuery } from '../git/run.ts'
import { failureText, pushStep, withSteps } from '../git/steps.ts'
import type { Place } from '../location.ts'
import { assertCleanWorktreeForSync } from './guard.ts'
import { targetNames, taskBranchBackupRef } from './plans.ts'
import { readyPush } from './push.ts'
import { fetchTarget, targetHeadArgs } from './target.ts'
import { requireTaskWorktreePath } from './task-worktree.ts'

/** Overwrites a branch of origin with what the worktree has checked out. What it overwrites is the head that was
 * just fetched, kept under a backup ref, or nothing. */
export async function forcePushTaskWorkspace(input: TaskBranchRequest): Promise<GitOperationResult> {
  const { taskBinding } = input
  const { targetRemoteBranch, targetBranch } = targetNames(input.targetRemoteBranch)
  const known: Partial<GitOperationResult> = { targetRemoteBranch }
  const describe = (_: unknown, message: string) => ({ message, answer: known })
  return withSteps<GitOperationResult>({ fallback: 'Force Push failed.', describe }, async () => {
    const place = await requireTaskWorktreePath(taskBinding, 'force-push', { targetRemoteBranch })
    pushStep('info', 'Checking task worktree status...', 'validating')
    const clean = await assertCleanWorktreeForSync(place, taskBinding, 'Force Push')
    await assertOriginSettled(place, input.repositoryUrl, clean.remotes)
    const [agreedHead = ''] = await askGit(place, [targetHeadArgs(targetBranch)])
    pushStep('info', 'Fetching origin before Force Push...', 'fetching')
    const ready = (await fetchTarget(place, targetBranch, clean))
      ? await readyPush(place, taskBinding, clean.branch, targetBranch)
      : undefined
    if (!ready?.targetHead)
      throw new Error(
        `Remote branch ${targetRemoteBranch} was not found. Force Push only overwrites an existing branch.`,
      )
    const originalRemoteHead = ready.targetHead
    known.originalRemoteHead = originalRemoteHead
    await assertNothingNew(place, targetRemoteBranch, agreedHead.trim())
    const backupRef = taskBranchBackupRef(taskBinding?.taskId)
    known.backupRef = backupRef
    await gitAt(place, ['update-ref', backupRef, originalRemoteHead])
    pushStep('success', `Saved the previous remote HEAD at ${backupRef}.`, 'ready')

    const pushing = `Force pushing the current HEAD to ${targetRemoteBranch} with lease protection...`
    pushStep('info', pushing, 'creating-worktree')
    await ready.push(`--force-with-lease=refs/heads/${targetBranch}:${originalRemoteHead}`)
    await fetchOriginBranch(place, targetBranch).catch((error) => {
      const reason = failureText(error, 'Unable to refresh the remote-tracking ref.')
      const text = `Force Push succeeded, but the local remote-tracking ref could not be refreshed: ${reason}`
      pushStep('info', text, 'ready')
    })
    pushStep('success', `Force pushed the current HEAD to ${targetRemoteBranch}.`, 'ready')
    return { ...known, finalHead: ready.head }
  })
}

/** The user has agreed to overwrite what the screen could show, which is what was fetched before. */
async function assertNothingNew(place: Place, target: string, agreedHead: string): Promise<void> {
  if (!agreedHead) return
  const { stdout } = await gitQuery(place, summaryArgs(`${agreedHead}..refs/remotes/${target}`))
  const added = parseCommitSummaries(stdout).map(({ hash, subject }) => `${hash} ${subject}`)
  if (added.length > 0)
    throw new Error(
      `Others have pushed to ${target} meanwhile: ${formatPathList(added)}. Force Push once more to overwrite that, too.`,
    )
}
