import { formatGitOperationConflictMessage } from '@quillmere/domain/git-operation'
import type {
  GitOperationResult,
  SetupStep,
  TaskSyncRequest,
  WorkspaceLocation,
} from '@quillmere/domain/workspace-records'
import { readAheadBehindForRef, readCommitSummaries } from '../git/info.ts'
import { readGitOperationState } from '../git/look.ts'
import { readShortHead } from '../git/refs.ts'
import { gitAt } from '../git/run.ts'
import { pushStep, withSteps } from '../git/steps.ts'
import { assertCleanWorktreeForSync } from './guard.ts'
import { targetNames } from './plans.ts'
import { fetchTarget, updateSubmodules } from './target.ts'
import { logSteps, requireTaskWorktreePath } from './task-worktree.ts'

interface Place {
  location: WorkspaceLocation
  path: string
}

/** Brings a task branch up to date with a branch of origin and, when asked, pushes it there. A rebase that meets
 * conflicts stays paused for whoever resolves them. */
export async function syncMergeTaskWorkspace({
  taskBinding,
  targetRemoteBranch: target,
  push = false,
}: TaskSyncRequest): Promise<GitOperationResult> {
  const { targetRemoteBranch, targetBranch } = targetNames(target)
  let place: Place | undefined
  const describe = async (_: unknown, message: string) => {
    const answer = { rebased: false, pushed: false, targetRemoteBranch }
    const state =
      place && (await readGitOperationState(place.location, place.path, taskBinding?.workingBranch))
    if (!state?.conflictedFiles.length) return { message, answer }
    return {
      message: formatGitOperationConflictMessage(state, message),
      status: 'conflict' as const,
      answer: { ...answer, operationState: state },
    }
  }
  return withSteps<GitOperationResult>({ fallback: 'Sync failed.', describe }, async (steps) => {
    place = await requireTaskWorktreePath(taskBinding)
    const { location, path } = place
    logSteps(steps, 'sync-merge', taskBinding, { targetRemoteBranch, push })
    pushStep(steps, 'info', 'Checking task worktree status...', 'validating')
    await assertCleanWorktreeForSync(location, path)
    const originalHead = await readShortHead(location, path)
    pushStep(steps, 'info', 'Fetching origin...', 'fetching')
    const exists = await fetchTarget(location, path, targetBranch, steps)
    if (!exists && !push) throw new Error(`Remote branch ${targetRemoteBranch} was not found.`)
    const done = exists
      ? await rebaseOntoTarget(place, targetBranch, push, steps)
      : await createTarget(place, targetBranch, steps)
    return { ...done, targetRemoteBranch, originalHead, finalHead: await readShortHead(location, path) }
  })
}

const pushHead = ({ location, path }: Place, branch: string) =>
  gitAt(location, path, ['push', '--set-upstream', 'origin', `HEAD:refs/heads/${branch}`])

async function createTarget(place: Place, branch: string, steps: SetupStep[]) {
  pushStep(steps, 'info', `Creating origin/${branch} from the current task branch...`, 'creating-worktree')
  await pushHead(place, branch)
  pushStep(steps, 'success', `Created and synced origin/${branch}.`, 'ready')
  const commits = { rebased: [], integrated: [], pushed: [] }
  return { rebased: false, pushed: true, createdTargetBranch: true, commits }
}

async function rebaseOntoTarget(place: Place, branch: string, push: boolean, steps: SetupStep[]) {
  const { location, path } = place
  const ref = `refs/remotes/origin/${branch}`
  const { ahead, behind } = await readAheadBehindForRef(location, path, ref)
  const [rebased = [], integrated = []] = await readCommitSummaries(location, path, [
    `${ref}..HEAD`,
    `HEAD..${ref}`,
  ])
  if (behind > 0 && ahead === 0) {
    pushStep(steps, 'info', `Fast-forwarding task branch to origin/${branch}...`, 'creating-worktree')
    await gitAt(location, path, ['merge', '--ff-only', ref])
    pushStep(steps, 'success', `Fast-forwarded to origin/${branch}.`, 'ready')
  }
  pushStep(steps, 'info', `Rebasing task branch onto origin/${branch}...`, 'creating-worktree')
  await gitAt(location, path, ['rebase', ref])
  if (behind > 0) await updateSubmodules(location, path, steps)
  pushStep(steps, 'success', `Rebased onto origin/${branch}.`, 'ready')
  if (!push) {
    pushStep(steps, 'success', 'Task branch is ready after rebase.', 'ready')
    return { rebased: true, pushed: false, commits: { rebased, integrated, pushed: [] } }
  }
  const [pushed = []] = await readCommitSummaries(location, path, [`${ref}..HEAD`])
  pushStep(steps, 'info', `Pushing task branch HEAD to origin/${branch}...`, 'creating-worktree')
  await pushHead(place, branch)
  pushStep(steps, 'success', `Pushed to origin/${branch}.`, 'ready')
  return { rebased: true, pushed: true, commits: { rebased, integrated, pushed } }
}
