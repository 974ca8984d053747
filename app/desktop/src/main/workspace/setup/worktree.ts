import { formatGitOperationStateLabel } from '@quillmere/domain/git-operation'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { taskBranchBackupRef } from '../branch/plans.ts'
import { askGit } from '../git/ask.ts'
import { pastStaleLocks } from '../git/locks.ts'
import { readGitOperationState } from '../git/look.ts'
import {
  gitLocalBranchExists,
  readCurrentBranch,
  resolvePreparedRef,
  resolveWorktreeBaseRef,
} from '../git/refs.ts'
import { gitAt, gitQuery, moveAt, type PreparedWorkspace, runPreparedGit } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { samePath, workspacePathJoin } from '../location.ts'
import { throwIfAborted } from '../process.ts'
import { readFolderFacts, type WorktreeRecord } from './folder-facts.ts'
import { checkOut } from './hooks.ts'
import { safePathSegment } from './input.ts'
import type { SetupOptions } from './repository.ts'
import { readyTaskFolder } from './task-folder.ts'

interface TaskWorktree {
  worktreePath: string
  workingBranch: string
}

/** The task's worktree on its working branch, made or taken as it is. */
export async function ensureTaskWorktree(
  prepared: PreparedWorkspace,
  workingBranch: string,
  taskId: string,
  base: { branch: string; ref: string },
  steps: SetupStep[],
  options: SetupOptions,
): Promise<TaskWorktree> {
  throwIfAborted(options.signal)
  const { location } = prepared
  const branch = workingBranch.trim()
  const segment = safePathSegment(taskId)
  const worktreePath = workspacePathJoin(location, prepared.worktreesRoot, segment)
  const local = `refs/heads/${branch}`
  const pushed = `refs/remotes/origin/${branch}`
  const readRefs = () =>
    askGit(location, prepared.commandCwd, [
      ['for-each-ref', '--format=%(refname) %(worktreepath)', local, pushed],
      ['config', '--get', 'checkout.workers'],
    ])
  const [facts, early] = await Promise.all([readFolderFacts(prepared, segment), readRefs()])
  const { usable, others } = await readyTaskFolder({ prepared, segment, worktreePath, steps, options }, facts)
  if (usable) {
    pushStep(steps, 'info', 'Task worktree already exists.', 'creating-worktree')
    await ensureWorktreeBranch(location, worktreePath, branch, taskId, base.branch, steps, options)
    return { worktreePath, workingBranch: await readCurrentBranch(location, worktreePath, branch) }
  }
  // What was there may have used the branch.
  const [refs = '', ownWorkers] = facts.record || facts.content === 'files' ? await readRefs() : early
  // Git writes 10,000 files in half the time with all processors, but uses one unless it is told.
  const workers = ownWorkers ? [] : ['-c', 'checkout.workers=0']
  /** By ref the worktree that uses it. */
  const known = new Map(refs.split('\n').map((line) => line.split(/ (.*)/) as [string, string]))
  const user = known.get(local)
  if (user) await freeBranch(location, others, branch, user)
  pushStep(steps, 'info', `Creating isolated worktree for ${branch}...`, 'creating-worktree')
  let add = ['--no-track', '-b', branch, worktreePath, base.ref]
  if (known.has(local)) {
    const message = `Working branch ${branch} already exists. Reusing it for this task worktree.`
    pushStep(steps, 'info', message, 'creating-worktree')
    add = [worktreePath, branch]
  } else if (known.has(pushed) && pushed !== base.ref) {
    // The task may have been worked on elsewhere.
    const message = `Working branch ${branch} exists on origin. The task goes on from there, not from ${base.branch}.`
    pushStep(steps, 'info', message, 'creating-worktree')
    add = ['-b', branch, worktreePath, pushed]
  }
  const isWhole = async () => {
    const { isLinked, isHalfMade } = await readFolderFacts(prepared, segment)
    return isLinked && !isHalfMade
  }
  const addWorktree = async () => {
    try {
      await runPreparedGit(prepared, [...workers, 'worktree', 'add', ...add], options)
    } catch (error) {
      // An attempt that fails late has made the branch.
      if (await resolvePreparedRef(prepared, local)) add = [worktreePath, branch]
      throw error
    }
  }
  await checkOut(
    steps,
    'creating-worktree',
    () => pastStaleLocks(location, prepared.commandCwd, options.signal, addWorktree),
    isWhole,
  )
  return { worktreePath, workingBranch: branch }
}

/** Fails when another worktree uses the branch. One whose folder is gone lets go of it, and keeps all else. */
async function freeBranch(
  location: WorkspaceLocation,
  others: WorktreeRecord[],
  branch: string,
  path: string,
): Promise<void> {
  const record = others.find((other) => samePath(location, other.path, path))
  if (!record || record.inUse || record.locked !== undefined)
    throw new Error(
      `Branch ${branch} is already checked out at ${path}. Edit this task and choose a unique working branch, then retry setup.`,
    )
  const { gitDir } = record
  await gitAt(location, gitDir, ['--git-dir', gitDir, 'update-ref', '--no-deref', 'HEAD', 'HEAD^0'])
}

/** Checks the branch out. One that does not exist yet goes on from the branch that the worktree is on, so that nothing
 * which was done there is out of sight. A paused operation stays where it is. */
export async function ensureWorktreeBranch(
  location: WorkspaceLocation,
  worktreePath: string,
  workingBranch: string,
  taskId: string,
  baseBranch: string,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<void> {
  const current = (await gitAt(location, worktreePath, ['branch', '--show-current'])).stdout.trim()
  if (current === workingBranch) return
  // Leaving a paused rebase would lose sight of the commits that it has made, and a merge would forget its other side.
  const paused = await readGitOperationState(location, worktreePath)
  if (paused) return pushStep(steps, 'info', formatGitOperationStateLabel(paused), 'creating-worktree')
  pushStep(steps, 'info', `Checking out ${workingBranch}...`, 'creating-worktree')
  const exists = await gitLocalBranchExists(location, worktreePath, workingBranch)
  const start = exists
    ? `refs/heads/${workingBranch}`
    : current
      ? 'HEAD'
      : await resolveWorktreeBaseRef(location, worktreePath, baseBranch)
  const isKept = !current && (await keepDetachedCommits(location, worktreePath, taskId, start, steps))
  const args = isKept
    ? ['-B', workingBranch]
    : exists
      ? [workingBranch]
      : ['--no-track', '-b', workingBranch, start]
  await checkOut(
    steps,
    'creating-worktree',
    () => moveAt(location, worktreePath, ['checkout', '--no-overwrite-ignore', ...args], options),
    async () => (await readCurrentBranch(location, worktreePath, '')) === workingBranch,
  )
}

/** Leaving a detached HEAD loses the commits that no branch holds. Answers whether the task branch can simply take them
 * along; otherwise they stay reachable under a backup ref. */
async function keepDetachedCommits(
  location: WorkspaceLocation,
  worktreePath: string,
  taskId: string,
  start: string,
  steps: SetupStep[],
): Promise<boolean> {
  const only = async (...range: string[]) =>
    (await gitQuery(location, worktreePath, ['rev-list', '--max-count=1', ...range, '--'])).stdout !== ''
  if (!(await only('HEAD', '--not', '--branches', '--remotes', '--tags'))) return false
  const isAhead = !(await only(start, '--not', 'HEAD'))
  const ref = taskBranchBackupRef(taskId)
  if (!isAhead) await gitAt(location, worktreePath, ['update-ref', ref, 'HEAD'])
  const place = isAhead ? 'on the task branch' : `at ${ref}`
  pushStep(steps, 'success', `Kept the commits of the detached HEAD ${place}.`, 'creating-worktree')
  return isAhead
}
