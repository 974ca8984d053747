import type { GitOperationState, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { dirnameForLocation, normalizeResolvedWorkspacePath } from '../location.ts'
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
  operation?: GitOperationState
  /** Of the further commands; nothing in the place of one that failed. */
  answers: (string | undefined)[]
}

const place = ['rev-parse', '--git-dir', '--show-prefix']

/** Reads the state of a worktree together with the answers of further reading commands: on this machine side by
 * side, over SSH in one connection. Nothing when there is no such worktree. */
export async function lookAtWorktree(
  location: WorkspaceLocation,
  path: string,
  commands: string[][] = [],
  fallbackBranch = '',
): Promise<WorktreeLook | undefined> {
  const questions = [place, statusArgs, ...commands]
  const remote = location.kind === 'ssh'
  if (!remote && !(await createWorkspaceExecutor(location).exists(path))) return undefined
  const [found, pausedText, where, statusText, ...answers] = remote
    ? await askHost(location.target, [
        `[ -e ${shellQuoteForRemoteCommand(path)} ]`,
        pausedFilesScript(path),
        ...questions.map((args) => gitScript(path, args)),
      ])
    : ['', '', ...(await askGit(location, path, questions))]
  const [gitDir, prefix] = where?.split('\n') ?? []
  if (found === undefined || (liesAmongWorktrees(location, path) && prefix !== '')) return undefined

  const status = gitDir && statusText !== undefined ? parseStatus(statusText) : undefined
  const files = remote
    ? parsePausedFiles(pausedText ?? '')
    : await readPausedFiles(normalizeResolvedWorkspacePath(location, path, gitDir ?? ''))
  const conflicts = status ? conflictedPaths(status) : []
  const operation = gitDir ? pausedOperation(files, conflicts, status?.branch, fallbackBranch) : undefined
  return { status, operation, answers }
}

/** As `lookAtWorktree`, for work that must not go on without knowing. */
export async function readWorktree(
  location: WorkspaceLocation,
  path: string,
  commands?: string[][],
  fallbackBranch?: string,
): Promise<WorktreeLook & { status: WorktreeStatus }> {
  const look = () => lookAtWorktree(location, path, commands, fallbackBranch)
  let found = await look()
  if (!found?.status) {
    // Git says best why it cannot tell.
    await gitQuery(location, path, statusArgs)
    found = await look()
  }
  if (!found?.status) throw new Error(missingWorktree)
  return { ...found, status: found.status }
}

/** The operation that stopped half-way in a worktree, if any. Never fails. */
export const readGitOperationState = async (
  location: WorkspaceLocation,
  path: string,
  fallbackBranch = '',
): Promise<GitOperationState | undefined> =>
  (await lookAtWorktree(location, path, [], fallbackBranch))?.operation

/** Task worktrees lie inside the user's own checkout, and Git takes a folder there that has lost its `.git` for a
 * part of that checkout. */
const liesAmongWorktrees = (location: WorkspaceLocation, path: string) =>
  /[\\/]\.worktrees$/.test(dirnameForLocation(location, path))

/** Whether a binding's path still is a worktree. */
export const worktreeExists = async (location: WorkspaceLocation, path: string): Promise<boolean> =>
  path !== '' &&
  (await createWorkspaceExecutor(location).exists(path)) &&
  (!liesAmongWorktrees(location, path) || (await isOwnWorktree(location, path)))
