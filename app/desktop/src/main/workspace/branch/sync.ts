import { formatGitOperationConflictMessage } from '@quillmere/domain/git-operation'
import { plainBranchName } from '@quillmere/domain/origin-branch'
import type {
  GitOperationResult,
  TaskSyncRequest,
  TaskWorkspaceBinding,
} from '@quillmere/domain/workspace-records'
import { askGit } from '../git/ask.ts'
import { aheadBehindArgs, parseAheadBehind, parseCommitSummaries, summaryArgs } from '../git/info.ts'
import { readGitOperationState } from '../git/look.ts'
import { readShortHead } from '../git/refs.ts'
import { gitQuery } from '../git/run.ts'
import { pushStep, withSteps } from '../git/steps.ts'
import type { Place } from '../location.ts'
import { keepHead } from './backup.ts'
import { assertCleanWorktreeForSync, type CleanWorktree, moveClean } from './guard.ts'
import { assertNoIgnoredFileLost, ignoredFilesArgs } from './ignored-files.ts'
import { targetNames } from './plans.ts'
import { readyPush } from './push.ts'
import { updateSubmodules } from './submodules.ts'
import { fetchTarget, targetHeadArgs } from './target.ts'
import { logBranchSteps, requireTaskWorktreePath } from './task-worktree.ts'

/** Brings a task branch up to date with a branch of origin and, when asked, pushes it there. What meets conflicts stays
 * paused for whoever resolves them. */
export async function syncMergeTaskWorkspace({
  taskBinding,
  targetRemoteBranch: target,
  push = false,
}: TaskSyncRequest): Promise<GitOperationResult> {
  const { targetRemoteBranch, targetBranch } = targetNames(target)
  let place: Place | undefined
  const describe = async (_: unknown, message: string) => {
    const answer = { rebased: false, pushed: false, targetRemoteBranch }
    const state = place && (await readGitOperationState(place, taskBinding?.workingBranch))
    if (!state?.conflictedFiles.length) return { message, answer }
    return {
      message: formatGitOperationConflictMessage(state, message),
      status: 'conflict' as const,
      answer: { ...answer, operationState: state },
    }
  }
  return withSteps<GitOperationResult>({ fallback: 'Sync failed.', describe }, async () => {
    place = await requireTaskWorktreePath(taskBinding)
    logBranchSteps('sync-merge', taskBinding, { targetRemoteBranch, push })
    pushStep('info', 'Checking task worktree status...', 'validating')
    const clean = await assertCleanWorktreeForSync(place, taskBinding)
    pushStep('info', 'Fetching origin...', 'fetching')
    const isThere = await fetchTarget(place, targetBranch, clean)
    const standing = isThere ? await compareWithTarget(place, targetBranch, clean) : undefined
    if (!standing && !push) throw new Error(`Remote branch ${targetRemoteBranch} was not found.`)
    const answer = standing
      ? await bringUpToDate({ place, taskBinding, targetBranch, clean, standing }, push)
      : await createTarget(place, targetBranch)
    return { ...answer, targetRemoteBranch, originalHead: clean.originalHead }
  })
}

const upstreamArgs = (branch: string) => ['--set-upstream', 'origin', `HEAD:refs/heads/${branch}`]

async function createTarget(place: Place, branch: string) {
  const { push, head } = await readyPush(place, branch)
  pushStep('info', `Creating origin/${branch} from the current task branch...`, 'creating-worktree')
  await push(upstreamArgs(branch))
  pushStep('success', `Created and synced origin/${branch}.`, 'ready')
  const commits = { rebased: [], integrated: [], pushed: [] }
  return { rebased: false, pushed: true, createdTargetBranch: true, finalHead: head, commits }
}

/** How the branch stands against its target before anything moves. */
type Standing = NonNullable<Awaited<ReturnType<typeof compareWithTarget>>>

async function compareWithTarget(place: Place, targetBranch: string, clean: CleanWorktree) {
  const ref = `refs/remotes/origin/${targetBranch}`
  const [targetHead, counts, own, integrated, merges, heldHead, ...ignoredFiles] = await askGit(place, [
    targetHeadArgs(targetBranch),
    aheadBehindArgs(ref),
    summaryArgs(`${ref}..HEAD`),
    summaryArgs(`HEAD..${ref}`),
    ['rev-list', '--max-count=1', '--merges', `${ref}..HEAD`, '--'],
    // Answers the target's head when the branch itself once stood there.
    ['merge-base', '--fork-point', `refs/heads/${clean.branch}`, ref],
    ...ignoredFilesArgs(ref),
  ])
  if (!targetHead) return undefined
  return {
    // Git says best why it cannot count.
    ...parseAheadBehind(counts ?? (await gitQuery(place, aheadBehindArgs(ref))).stdout),
    own: parseCommitSummaries(own),
    integrated: parseCommitSummaries(integrated),
    hasMerges: merges !== '',
    wasHere: heldHead === targetHead,
    ignoredFiles,
  }
}

interface Sync {
  place: Place
  taskBinding: TaskWorkspaceBinding | undefined
  targetBranch: string
  clean: CleanWorktree
  standing: Standing
}

async function bringUpToDate(sync: Sync, push: boolean) {
  const { place, targetBranch: branch } = sync
  const rebased = await integrateTarget(sync)
  const { own, integrated } = sync.standing
  const commits = { rebased: rebased ? own : [], integrated, pushed: [] }
  if (!push) {
    const finalHead = await readShortHead(place)
    pushStep('success', 'Task branch is ready after rebase.', 'ready')
    return { rebased, pushed: false, finalHead, commits }
  }
  const ready = await readyPush(place, branch)
  pushStep('info', `Pushing task branch HEAD to origin/${branch}...`, 'creating-worktree')
  await ready.push(upstreamArgs(branch))
  pushStep('success', `Pushed to origin/${branch}.`, 'ready')
  return { rebased, pushed: true, finalHead: ready.head, commits: { ...commits, pushed: ready.commits } }
}

/** Puts the branch on top of its target, and answers whether that was a rebase. A branch that has merges is merged: a
 * rebase would drop them, and with them whatever was mended in there. */
async function integrateTarget({ place, taskBinding, targetBranch, clean, standing }: Sync) {
  const ref = `refs/remotes/origin/${targetBranch}`
  const { behind, wasHere, hasMerges, ignoredFiles } = standing
  const hasDiverged = standing.ahead > 0 && behind > 0
  const isBase = plainBranchName(taskBinding?.baseBranch ?? '') === targetBranch
  if (behind > 0 && wasHere && !isBase)
    throw new Error(
      `origin/${targetBranch} holds only earlier commits of this branch, which has been rewritten since. Use Force Push to replace them.`,
    )
  if (behind > 0) await assertNoIgnoredFileLost(place, `origin/${targetBranch}`, 'Sync', ignoredFiles)

  const move = async (args: string[]) => {
    try {
      await moveClean(place, args)
    } finally {
      // Also beside conflicts: the commit that resolves them takes everything along.
      await updateSubmodules(place, clean.changedSubmodules)
    }
  }
  if (hasDiverged && hasMerges) {
    pushStep('info', `Merging origin/${targetBranch} into the task branch...`, 'creating-worktree')
    await move(['merge', '--quiet', '--ff', '--commit', '--no-squash', '--no-edit', ref])
    pushStep('success', `Merged origin/${targetBranch}.`, 'ready')
    return false
  }
  if (behind > 0 && !hasDiverged) {
    pushStep('info', `Fast-forwarding task branch to origin/${targetBranch}...`, 'creating-worktree')
    await move(['merge', '--quiet', '--ff-only', '--no-squash', ref])
    pushStep('success', `Fast-forwarded to origin/${targetBranch}.`, 'ready')
  }
  if (hasDiverged) await keepHead(place, taskBinding?.taskId)
  pushStep('info', `Rebasing task branch onto origin/${targetBranch}...`, 'creating-worktree')
  // On top already, a branch is left alone: Git would still flatten its merges.
  if (hasDiverged) await move(['rebase', '--quiet', ref])
  pushStep('success', `Rebased onto origin/${targetBranch}.`, 'ready')
  return true
}
