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
import { workspacePathJoin } from '../location.ts'
import { throwIfAborted } from '../process.ts'
import { readFolderFacts, samePath, type WorktreeRecord } from './folder-facts.ts'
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
  const { usable, others } = await readyTaskFolder({ prepared, segment, worktreePath, steps, options })
  if (usable) {
    pushStep(steps, 'info', 'Task worktree already exists.', 'creating-worktree')
    const findStart = () => resolveWorktreeBaseRef(location, worktreePath, base.branch)
    await ensureWorktreeBranch(location, worktreePath, branch, taskId, findStart, steps, options)
    return { worktreePath, workingBranch: await readCurrentBranch(location, worktreePath, branch) }
  }
  const local = `refs/heads/${branch}`
  const pushed = `refs/remotes/origin/${branch}`
  const exists = (ref: string) => ['rev-parse', '--verify', '--quiet', ref]
  const [list = '', isLocal, isPushed] = await askGit(location, prepared.commandCwd, [
    ['worktree', 'list', '--porcelain'],
    exists(local),
    exists(pushed),
  ])
  await freeBranch(location, others, list, branch)
  pushStep(steps, 'info', `Creating isolated worktree for ${branch}...`, 'creating-worktree')
  let add = ['--no-track', '-b', branch, worktreePath, base.ref]
  if (isLocal) {
    const message = `Working branch ${branch} already exists. Reusing it for this task worktree.`
    pushStep(steps, 'info', message, 'creating-worktree')
    add = [worktreePath, branch]
  } else if (isPushed && pushed !== base.ref) {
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
      await runPreparedGit(prepared, ['worktree', 'add', ...add], options)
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
  list: string,
  branch: string,
): Promise<void> {
  const entry = list
    .split(/\r?\n\r?\n/)
    .find((entry) => entry.split(/\r?\n/).includes(`branch refs/heads/${branch}`))
  const [, path] = /^worktree (.+)/.exec(entry ?? '') ?? []
  if (!path) return
  const record = others.find((other) => samePath(location, other.path, path))
  if (!record || record.inUse || record.locked !== undefined)
    throw new Error(
      `Branch ${branch} is already checked out at ${path}. Edit this task and choose a unique working branch, then retry setup.`,
    )
  const { gitDir } = record
  await gitAt(location, gitDir, ['--git-dir', gitDir, 'update-ref', '--no-deref', 'HEAD', 'HEAD^0'])
}

/** Checks the branch out, and makes it when there is none. A paused operation stays where it is. */
export async function ensureWorktreeBranch(
  location: WorkspaceLocation,
  worktreePath: string,
  workingBranch: string,
  taskId: string,
  /** For a branch that has to be made. */
  findStart: () => Promise<string>,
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
  const start = exists ? `refs/heads/${workingBranch}` : await findStart()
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
