import type { GitOperationState } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { dirnameForLocation, normalizeResolvedWorkspacePath, type Place } from '../location.ts'
import { shellQuoteForRemoteCommand } from '../ssh.ts'
import { askGit, askHost, gitScript } from './ask.ts'
import { parsePausedFiles, pausedFilesScript, pausedOperation, readPausedFiles } from './paused.ts'
import { isOwnWorktree } from './refs.ts'
import { gitQuery } from './run.ts'
import { conflictedPaths, parseStatus, statusArgs, type WorktreeStatus } from './status.ts'

export const missingWorktree = 'Task worktree does not exist.'

/** What one look at a worktree shows. */
interface WorktreeLook {
  /** Absent when Git cannot tell. */
  status?: WorktreeStatus
  paused?: GitOperationState
  /** Of the further commands; nothing in the place of one that failed. */
  answers: (string | undefined)[]
}

const whereArgs = ['rev-parse', '--git-dir', '--show-prefix']

/** Reads the state of a worktree together with the answers of further reading commands: on this machine side by
 * side, over SSH in one connection. Nothing when there is no such worktree. */
export async function lookAtWorktree(
  place: Place,
  commands: string[][] = [],
  fallbackBranch = '',
): Promise<WorktreeLook | undefined> {
  const { location, path } = place
  const questions = [whereArgs, statusArgs, ...commands]
  const remote = location.kind === 'ssh'
  if (!remote && !(await createWorkspaceExecutor(location).exists(path))) return undefined
  const [found, pausedText, where, statusText, ...answers] = remote
    ? await askHost(location.target, [
        `[ -e ${shellQuoteForRemoteCommand(path)} ]`,
        pausedFilesScript(path),
        ...questions.map((args) => gitScript(path, args)),
      ])
    : ['', '', ...(await askGit(place, questions))]
  const [gitDir, prefix] = where?.split('\n') ?? []
  if (found === undefined || (liesAmongWorktrees(place) && prefix !== '')) return undefined

  const status = gitDir && statusText !== undefined ? parseStatus(statusText) : undefined
  const files = remote
    ? parsePausedFiles(pausedText ?? '')
    : await readPausedFiles(normalizeResolvedWorkspacePath(location, path, gitDir ?? ''))
  const conflicts = status ? conflictedPaths(status) : []
  const paused = gitDir ? pausedOperation(files, conflicts, status?.branch, fallbackBranch) : undefined
  return { status, paused, answers }
}

/** As `lookAtWorktree`, for work that must not go on without knowing. */
export async function readWorktree(
  place: Place,
  commands?: string[][],
  fallbackBranch?: string,
): Promise<WorktreeLook & { status: WorktreeStatus }> {
  const look = () => lookAtWorktree(place, commands, fallbackBranch)
  let found = await look()
  if (!found?.status) {
    // Git says best why it cannot tell.
    await gitQuery(place, statusArgs)
    found = await look()
  }
  if (!found?.status) throw new Error(missingWorktree)
  return { ...found, status: found.status }
}

/** The operation that stopped half-way in a worktree, if any. Never fails. */
export const readGitOperationState = async (
  place: Place,
  fallbackBranch = '',
): Promise<GitOperationState | undefined> => (await lookAtWorktree(place, [], fallbackBranch))?.paused

/** Task worktrees lie inside the user's own checkout, and Git takes a folder there that has lost its `.git` for a
 * part of that checkout. */
const liesAmongWorktrees = ({ location, path }: Place) =>
  /[\\/]\.worktrees$/.test(dirnameForLocation(location, path))

/** Whether a binding's path still is a worktree. */
export const worktreeExists = async (place: Place): Promise<boolean> =>
  place.path !== '' &&
  (await createWorkspaceExecutor(place.location).exists(place.path)) &&
  (!liesAmongWorktrees(place) || (await isOwnWorktree(place)))
