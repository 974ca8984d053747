import { setTimeout as pause } from 'node:timers/promises'
import type { SetupStep, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { gitAt, type PreparedWorkspace, runPreparedGit } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { normalizeWorkspacePathForCompare, workspacePathJoin } from '../location.ts'
import { isAbortError, throwIfAborted } from '../process.ts'
import { isUnreachable } from '../ssh.ts'
import type { SetupOptions } from './repository.ts'

export interface WorktreeEntry {
  path: string
  /** The full ref; absent on a detached HEAD. */
  branch?: string
  /** The reason, or an empty text. */
  locked?: string
}

function parseWorktreeList(output: string): WorktreeEntry[] {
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

interface Place {
  prepared: PreparedWorkspace
  segment: string
  worktreePath: string
  steps: SetupStep[]
  options: SetupOptions
}

/** Leaves the task's folder as a whole worktree, or free for a new one. */
export async function readyTaskFolder(place: Place): Promise<{ usable: boolean; others: WorktreeEntry[] }> {
  const found = await lookWhenSettled(place)
  return { usable: await isUsable(place, found), others: found.others }
}

/** Whether the task's folder is a whole worktree. What is none is put aside, never deleted. */
async function isUsable(place: Place, { entry, there }: Found): Promise<boolean> {
  const { prepared, worktreePath } = place
  if (entry && isHalfMade(entry)) {
    await putAside(place)
    await dropEntry(prepared, entry)
    return false
  }
  if (!there) {
    // Unless the user locked it: then Git refuses to use the path again and says why.
    if (entry && entry.locked === undefined) await dropEntry(prepared, entry)
    return false
  }
  if (await isTop(place)) return true
  // Mends what a moved checkout and a lost `.git` file leave, and keeps every change.
  await runPreparedGit(prepared, ['worktree', 'repair', worktreePath], place.options).catch(rethrowCancel)
  if (await isTop(place, entry)) return true
  await putAside(place)
  if (entry && entry.locked === undefined) await dropEntry(prepared, entry)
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

interface Found {
  /** What Git knows about the task's folder. */
  entry: WorktreeEntry | undefined
  others: WorktreeEntry[]
  /** Something is at the path. */
  there: boolean
}

async function look({ prepared, segment, worktreePath }: Place): Promise<Found> {
  const { location } = prepared
  const [entries, there] = await Promise.all([
    listWorktrees(prepared),
    createWorkspaceExecutor(location).isThere(worktreePath),
  ])
  // Git prints paths without links, so ours is formed from its own answer for the checkout.
  const own = workspacePathJoin(location, entries[0]?.path ?? '', '.worktrees', segment)
  const entry = entries.find(({ path }) => samePath(location, path, own))
  return { entry, others: entries.filter((other) => other !== entry), there }
}

/** What lies at the task's place. A set-up that was cut off may have left a Git that still fills the folder, and that
 * deletes it when it fails to report to us: that one has to end first. */
async function lookWhenSettled(place: Place): Promise<Found> {
  const limit = Date.now() + WAIT_FOR_OTHER_GIT_MS
  for (let told = false; ; told = true) {
    const found = await look(place)
    const doubtful = found.entry ? isHalfMade(found.entry) : found.there
    if (!doubtful || Date.now() > limit) return found
    if (!(await isBeingMade(place))) return look(place)
    if (!told) {
      const message = 'Waiting for an earlier set-up of this task to end...'
      pushStep(place.steps, 'info', message, 'creating-worktree')
    }
    await pause(500, undefined, { signal: place.options.signal }).catch(() => {})
    throwIfAborted(place.options.signal)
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
export const dropEntry = (prepared: PreparedWorkspace, { path }: WorktreeEntry) =>
  runPreparedGit(prepared, ['worktree', 'remove', '--force', '--force', path])

const samePath = (location: WorkspaceLocation, left: string, right: string) =>
  normalizeWorkspacePathForCompare(location, left) === normalizeWorkspacePathForCompare(location, right)

function rethrowCancel(error: unknown): void {
  if (isAbortError(error)) throw error
}
