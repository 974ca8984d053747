import type { GitOperationResult, TaskBranchRequest } from '@quillmere/domain/workspace-records'
import { readCommitSummaries } from '../git/info.ts'
import { readCurrentBranch, readShortHead } from '../git/refs.ts'
import { gitAt } from '../git/run.ts'
import { pushStep, withSteps } from '../git/steps.ts'
import { assertCleanWorktreeForSync } from './guard.ts'
import { buildReplaceTaskBranchPlan } from './plans.ts'
import { fetchTarget, updateSubmodules } from './target.ts'
import { logSteps, requireTaskWorktreePath } from './task-worktree.ts'

const action = 'Replace Branch'

/** Makes the task branch equal to a branch of origin. Its own commits stay reachable under a backup ref. */
export async function replaceTaskBranchFromRemote(input: TaskBranchRequest): Promise<GitOperationResult> {
  const { taskBinding } = input
  const { targetRemoteBranch, targetBranch, backupRef, resetRef } = buildReplaceTaskBranchPlan({
    targetRemoteBranch: input.targetRemoteBranch,
    taskId: taskBinding?.taskId,
  })
  const describe = (_: unknown, message: string) => ({ message, answer: { targetRemoteBranch } })
  return withSteps<GitOperationResult>({ fallback: `${action} failed.`, describe }, async (steps) => {
    const { location, path } = await requireTaskWorktreePath(taskBinding)
    logSteps(steps, 'replace-branch', taskBinding, { targetRemoteBranch })
    pushStep(steps, 'info', 'Checking task worktree status...', 'validating')
    await assertCleanWorktreeForSync(location, path, action)
    const current = await readCurrentBranch(location, path, '')
    const expected = taskBinding?.workingBranch?.trim()
    if (current && expected && current !== expected)
      throw new Error(`Current branch is ${current}, but this task is bound to ${expected}.`)
    const originalHead = await readShortHead(location, path)

    pushStep(steps, 'info', 'Fetching origin...', 'fetching')
    if (!(await fetchTarget(location, path, targetBranch, steps)))
      throw new Error(`Remote branch ${targetRemoteBranch} was not found.`)
    const [replaced = [], integrated = []] = await readCommitSummaries(location, path, [
      `${resetRef}..HEAD`,
      `HEAD..${resetRef}`,
    ])
    // A fetch can take minutes, and somebody may have gone on working meanwhile.
    await assertCleanWorktreeForSync(location, path, action)
    pushStep(steps, 'info', `Creating backup ref ${backupRef}...`, 'creating-worktree')
    await gitAt(location, path, ['update-ref', backupRef, 'HEAD'])
    // While the ignore file still holds: after the reset, files that it hid would count as untracked.
    pushStep(steps, 'info', 'Removing untracked files...', 'creating-worktree')
    await gitAt(location, path, ['clean', '-fd'])
    pushStep(
      steps,
      'info',
      `Replacing task branch content from ${targetRemoteBranch}...`,
      'creating-worktree',
    )
    await gitAt(location, path, ['reset', '--hard', resetRef])
    await updateSubmodules(location, path, steps)
    const finalHead = await readShortHead(location, path)
    pushStep(steps, 'success', `Task branch replaced from ${targetRemoteBranch}.`, 'ready')
    const commits = { replaced, integrated }
    return { targetRemoteBranch, originalHead, finalHead, backupRef, commits }
  })
}
