import { setTimeout as pause } from 'node:timers/promises'
import { formatGitOperationStateLabel } from '@quillmere/domain/git-operation'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { pastStaleLocks } from '../git/locks.ts'
import { readGitOperationState } from '../git/look.ts'
import {
  gitBranchExists,
  gitLocalBranchExists,
  readCurrentBranch,
  resolveWorktreeBaseRef,
} from '../git/refs.ts'
import { type GitOptions, gitAt, type PreparedWorkspace, runPreparedGit } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { normalizeWorkspacePathForCompare, workspacePathJoin } from '../location.ts'
import { isAbortError, throwIfAborted } from '../process.ts'
import { isUnreachable } from '../ssh.ts'
import { safePathSegment } from './input.ts'
import type { SetupOptions } from './repository.ts'

export interface WorktreeEntry {
  path: string
  /** The full ref; absent on a detached HEAD. */
  branch?: string
  /** The reason, or an empty text. */
  locked?: string
}

export function parseWorktreeList(output: string): WorktreeEntry[] {
  const entries: WorktreeEntry[] = []
  for (const line of output.split(/\r?\n/)) {
    const entry = entries.at(-1)
    if (line.startsWith('worktree ')) entries.push({ path: line.slice('worktree '.length) })
    else if (entry && line.startsWith('branch ')) entry.branch = line.slice('branch '.length)
    else if (entry && /^locked( |$)/.test(line)) entry.locked = line.slice('locked '.length)
  }
  return entries
}

const listWorktrees = async (prepared: PreparedWorkspace) =>
  parseWorktreeList((await runPreparedGit(prepared, ['worktree', 'list', '--porcelain'])).stdout)

/** Git marks a worktree so until it has all its files. */
const isHalfMade = (entry: WorktreeEntry) => entry.locked === 'initializing'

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
  const segment = safePathSegment(taskId)
  const worktreePath = workspacePathJoin(location, prepared.worktreesRoot, segment)
  const place: Place = { prepared, segment, worktreePath, steps, options }
  const { entry, others } = await settledWorktrees(place)
  if (await usableWorktree(place, entry)) {
    pushStep(steps, 'info', 'Task worktree already exists.', 'creating-worktree')
    await ensureWorktreeBranch(location, worktreePath, workingBranch, base.branch, steps, options)
    return { worktreePath, workingBranch: await readCurrentBranch(location, worktreePath, workingBranch) }
  }
  const branch = workingBranch.trim()
  await freeBranch(prepared, others, branch)
  pushStep(steps, 'info', `Creating isolated worktree for ${branch}...`, 'creating-worktree')
  if (await branchExists(prepared, branch))
    pushStep(
      steps,
      'info',
      `Working branch ${branch} already exists. Reusing it for this task worktree.`,
      'creating-worktree',
    )
  await pastStaleLocks(location, options.signal, async () => {
    // Asked anew: an attempt that fails late has made the branch.
    const exists = await branchExists(prepared, branch)
    const args = exists ? [worktreePath, branch] : ['-b', branch, worktreePath, base.ref]
    await runPreparedGit(prepared, ['worktree', 'add', ...args], options)
  })
  return { worktreePath, workingBranch: branch }
}

const branchExists = ({ location, gitStorePath, projectLocalPath }: PreparedWorkspace, branch: string) =>
  gitBranchExists(location, gitStorePath, branch, projectLocalPath)

interface Place {
  prepared: PreparedWorkspace
  segment: string
  worktreePath: string
  steps: SetupStep[]
  options: SetupOptions
}

/** Whether the task's folder is a whole worktree. What is none is put aside, never deleted. */
async function usableWorktree(place: Place, entry: WorktreeEntry | undefined): Promise<boolean> {
  const { prepared, worktreePath } = place
  const executor = createWorkspaceExecutor(prepared.location)
  if (entry && isHalfMade(entry)) {
    await putAside(place)
    await dropEntry(prepared, entry)
    return false
  }
  if (!(await executor.isThere(worktreePath))) {
    // Unless the user locked it: then Git refuses to use the path again and says why.
    if (entry && entry.locked === undefined) await dropEntry(prepared, entry)
    return false
  }
  if (await isTop(place)) return true
  // Mends what a moved checkout and a lost `.git` file leave, and keeps every change.
  await runPreparedGit(prepared, ['worktree', 'repair', worktreePath], place.options).catch(rethrowCancel)
  if (await isTop(place, entry)) return true
  await putAside(place)
  if (entry) await dropEntry(prepared, entry)
  return false
}

/** Git works in any folder inside a checkout, but then on the checkout around it. For a registered worktree in
 * which Git fails its message counts. */
async function isTop({ prepared, worktreePath }: Place, registered?: WorktreeEntry): Promise<boolean> {
  try {
    const answer = await gitAt(prepared.location, worktreePath, ['rev-parse', '--show-prefix'])
    return answer.stdout.trim() === ''
  } catch (error) {
    if (registered || isUnreachable(error)) throw error
    return false
  }
}

const WAIT_FOR_OTHER_GIT_MS = 60_000

/** What Git knows about the task's folder, and about all others. A set-up that was cut off may have left a Git that
 * still fills the folder, and that deletes it when it fails to report to us: wait until that has ended. */
async function settledWorktrees(
  place: Place,
): Promise<{ entry: WorktreeEntry | undefined; others: WorktreeEntry[] }> {
  const { prepared, segment, steps, options } = place
  const limit = Date.now() + WAIT_FOR_OTHER_GIT_MS
  for (let told = false; ; told = true) {
    const entries = await listWorktrees(prepared)
    // Git prints paths without links, so ours is formed from its own answer for the checkout.
    const own = workspacePathJoin(prepared.location, entries[0]?.path ?? '', '.worktrees', segment)
    const entry = entries.find(({ path }) => samePath(prepared.location, path, own))
    if (!entry || !isHalfMade(entry) || Date.now() > limit || !(await isBeingMade(place)))
      return { entry, others: entries.filter((other) => other !== entry) }
    if (!told)
      pushStep(steps, 'info', 'Waiting for an earlier set-up of this task to end...', 'creating-worktree')
    await pause(500, undefined, { signal: options.signal }).catch(() => {})
    throwIfAborted(options.signal)
  }
}

/** True also when nobody can tell. */
async function isBeingMade({ prepared, segment }: Place): Promise<boolean> {
  try {
    const executor = createWorkspaceExecutor(prepared.location)
    const { stdout } = await executor.exec({
      command: 'ps',
      args: ['-A', '-ww', '-o', 'args'],
      timeoutMs: 15_000,
    })
    return stdout
      .split('\n')
      .some((line) => line.includes(' worktree add ') && `${line} `.includes(`.worktrees/${segment} `))
  } catch {
    return true
  }
}

async function putAside({ prepared, segment, worktreePath, steps }: Place): Promise<void> {
  const executor = createWorkspaceExecutor(prepared.location)
  if (!(await executor.isThere(worktreePath)) || (await executor.isEmpty(worktreePath))) return
  const name = `${segment}.stale-${new Date().toISOString().replace(/\D/g, '')}`
  await executor.move(worktreePath, workspacePathJoin(prepared.location, prepared.worktreesRoot, name))
  const message = `The task folder was no whole worktree. Its files are kept in .worktrees/${name}.`
  pushStep(steps, 'info', message, 'creating-worktree')
}

/** Forgets one worktree. A general prune would also forget those of a checkout that was moved. */
const dropEntry = (prepared: PreparedWorkspace, { path }: WorktreeEntry) =>
  runPreparedGit(prepared, ['worktree', 'remove', '--force', '--force', path])

const samePath = (location: WorkspaceLocation, left: string, right: string) =>
  normalizeWorkspacePathForCompare(location, left) === normalizeWorkspacePathForCompare(location, right)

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
  baseBranch: string,
  steps: SetupStep[],
  options: GitOptions,
): Promise<void> {
  const current = (await gitAt(location, worktreePath, ['branch', '--show-current'])).stdout.trim()
  if (current === workingBranch) return
  // Leaving a paused rebase would lose sight of the commits that it has made.
  const paused = current ? undefined : await readGitOperationState(location, worktreePath)
  if (paused) return pushStep(steps, 'info', formatGitOperationStateLabel(paused), 'creating-worktree')
  pushStep(steps, 'info', `Checking out ${workingBranch}...`, 'creating-worktree')
  const args = (await gitLocalBranchExists(location, worktreePath, workingBranch))
    ? [workingBranch]
    : ['-b', workingBranch, await resolveWorktreeBaseRef(location, worktreePath, baseBranch)]
  await gitAt(location, worktreePath, ['checkout', ...args], options)
}

function rethrowCancel(error: unknown): void {
  if (isAbortError(error)) throw error
}
