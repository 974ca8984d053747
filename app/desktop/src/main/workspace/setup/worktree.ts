import { formatGitOperationStateLabel } from '@quillmere/domain/git-operation'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { taskBranchBackupRef } from '../branch/plans.ts'
import { createWorkspaceExecutor } from '../executor.ts'
import { pastStaleLocks } from '../git/locks.ts'
import { readGitOperationState } from '../git/look.ts'
import {
  gitBranchExists,
  gitLocalBranchExists,
  readCurrentBranch,
  resolvePreparedRef,
  resolveWorktreeBaseRef,
} from '../git/refs.ts'
import { gitAt, gitQuery, type PreparedWorkspace, runPreparedGit } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { workspacePathJoin } from '../location.ts'
import { throwIfAborted } from '../process.ts'
import { safePathSegment } from './input.ts'
import type { SetupOptions } from './repository.ts'
import { dropEntry, readyTaskFolder, type WorktreeEntry } from './task-folder.ts'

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
    await ensureWorktreeBranch(location, worktreePath, branch, taskId, base.branch, steps, options)
    return { worktreePath, workingBranch: await readCurrentBranch(location, worktreePath, branch) }
  }
  await freeBranch(prepared, others, branch)
  pushStep(steps, 'info', `Creating isolated worktree for ${branch}...`, 'creating-worktree')
  // The task may have been worked on elsewhere: its branch goes on from what was pushed there.
  const pushed = `refs/remotes/origin/${branch}`
  const start = (await resolvePreparedRef(prepared, pushed)) ? pushed : base.ref
  if (start === pushed || (await branchExists(prepared, branch)))
    pushStep(
      steps,
      'info',
      `Working branch ${branch} already exists. Reusing it for this task worktree.`,
      'creating-worktree',
    )
  await pastStaleLocks(location, options.signal, async () => {
    // Asked anew: an attempt that fails late has made the branch.
    const exists = await branchExists(prepared, branch)
    const args = exists ? [worktreePath, branch] : ['-b', branch, worktreePath, start]
    await runPreparedGit(prepared, ['worktree', 'add', ...args], options)
  })
  return { worktreePath, workingBranch: branch }
}

const branchExists = ({ location, gitStorePath, projectLocalPath }: PreparedWorkspace, branch: string) =>
  gitBranchExists(location, gitStorePath, branch, projectLocalPath)

/** Fails when another worktree uses the branch, unless that one's folder is gone. */
async function freeBranch(
  prepared: PreparedWorkspace,
  worktrees: WorktreeEntry[],
  branch: string,
): Promise<void> {
  const entry = worktrees.find((entry) => entry.branch === `refs/heads/${branch}`)
  if (!entry) return
  const gone = !(await createWorkspaceExecutor(prepared.location).isThere(entry.path))
  if (gone && entry.locked === undefined) await dropEntry(prepared, entry)
  else
    throw new Error(
      `Branch ${branch} is already checked out at ${entry.path}. Edit this task and choose a unique working branch, then retry setup.`,
    )
}

async function ensureWorktreeBranch(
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
  // Leaving a paused rebase would lose sight of the commits that it has made.
  const paused = current ? undefined : await readGitOperationState(location, worktreePath)
  if (paused) return pushStep(steps, 'info', formatGitOperationStateLabel(paused), 'creating-worktree')
  pushStep(steps, 'info', `Checking out ${workingBranch}...`, 'creating-worktree')
  const exists = await gitLocalBranchExists(location, worktreePath, workingBranch)
  const start = exists
    ? `refs/heads/${workingBranch}`
    : await resolveWorktreeBaseRef(location, worktreePath, baseBranch)
  const isKept = !current && (await keepDetachedCommits(location, worktreePath, taskId, start, steps))
  const args = isKept ? ['-B', workingBranch] : exists ? [workingBranch] : ['-b', workingBranch, start]
  await gitAt(location, worktreePath, ['checkout', ...args], options)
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
