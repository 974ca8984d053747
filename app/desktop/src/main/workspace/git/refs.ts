import { normalizeOriginRemoteBranch, plainBranchName } from '@quillmere/domain/origin-branch'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { isAbortError, throwIfAborted } from '../process.ts'
import { fetchOriginBranch } from './fetch.ts'
import { type GitOptions, gitAt, type PreparedWorkspace, runPreparedGit } from './run.ts'

export const outputLines = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

const refsNamed = (name: string) => [
  `refs/remotes/origin/${name}`,
  `refs/heads/${name}`,
  `origin/${name}`,
  name,
]

/** The refs that a base branch may mean, the best first. */
const baseRefCandidates = (name: string): string[] => refsNamed(plainBranchName(name))

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

/** Whether a ref exists in a checkout or worktree. */
const refExists = async (location: WorkspaceLocation, path: string, ref: string): Promise<boolean> =>
  // Git would take a name that begins with a hyphen for an option.
  !ref.startsWith('-') && (await succeeds(gitAt(location, path, ['rev-parse', '--verify', '--quiet', ref])))

async function firstRef(location: WorkspaceLocation, path: string, refs: string[]): Promise<string> {
  for (const ref of refs) if (await refExists(location, path, ref)) return ref
  return ''
}

export const resolvePreparedRef = (prepared: PreparedWorkspace, ref: string): Promise<boolean> =>
  refExists(prepared.location, prepared.commandCwd, ref)

/** The ref that a base branch means in the checkout, or nothing. */
export const resolveOptionalBaseRef = (prepared: PreparedWorkspace, baseBranch: string): Promise<string> =>
  firstRef(prepared.location, prepared.commandCwd, baseRefCandidates(baseBranch))

/** The ref that a target branch means in a worktree, or nothing. */
export const resolveOptionalWorktreeBaseRef = (
  location: WorkspaceLocation,
  worktreePath: string,
  targetBranch: string,
): Promise<string> => firstRef(location, worktreePath, baseRefCandidates(targetBranch))

/** Takes the name as it is given, a prefix included. */
export async function resolveWorktreeBaseRef(
  location: WorkspaceLocation,
  worktreePath: string,
  baseBranch: string,
): Promise<string> {
  const ref = await firstRef(location, worktreePath, refsNamed(baseBranch))
  if (!ref) throw new Error(`Base branch ${baseBranch} was not found in worktree.`)
  return ref
}

/** Fails for a name that is no branch of origin. */
export async function resolveOptionalRemoteTrackingRef(
  location: WorkspaceLocation,
  worktreePath: string,
  targetBranch: string,
): Promise<string> {
  const ref = `refs/remotes/${normalizeOriginRemoteBranch(targetBranch)}`
  return (await refExists(location, worktreePath, ref)) ? ref : ''
}

/** Whether origin has a branch. Shallow and single-branch checkouts fetch only some, so a branch that is not here
 * is asked for once. */
export async function originHasBranch(
  location: WorkspaceLocation,
  path: string,
  branch: string,
  options: GitOptions = {},
): Promise<boolean> {
  if (await refExists(location, path, `refs/remotes/origin/${branch}`)) return true
  throwIfAborted(options.signal)
  try {
    await fetchOriginBranch(location, path, branch, options)
    return true
  } catch (error) {
    if (isAbortError(error)) throw error
    return false
  }
}

/** The branches of origin that were fetched, without "origin/". */
export const fetchedOriginBranches = (prepared: PreparedWorkspace): Promise<string[]> =>
  runPreparedGit(prepared, ['for-each-ref', '--format=%(refname)', 'refs/remotes/origin']).then(
    ({ stdout }) =>
      outputLines(stdout)
        .map((ref) => ref.slice('refs/remotes/origin/'.length))
        .filter((name) => name !== 'HEAD'),
    () => [],
  )

/** The fallback stands in for a detached HEAD and for a Git that fails. */
export const readCurrentBranch = (
  location: WorkspaceLocation,
  worktreePath: string,
  fallback: string,
): Promise<string> =>
  gitAt(location, worktreePath, ['branch', '--show-current']).then(
    ({ stdout }) => stdout.trim() || fallback,
    () => fallback,
  )

export async function readShortHead(location: WorkspaceLocation, worktreePath: string): Promise<string> {
  return (await gitAt(location, worktreePath, ['rev-parse', '--short', 'HEAD'])).stdout.trim()
}

export const gitLocalBranchExists = (
  location: WorkspaceLocation,
  worktreePath: string,
  branch: string,
): Promise<boolean> => refExists(location, worktreePath, `refs/heads/${branch}`)

/** Whether the path is the top of a working tree. In a folder without a working `.git` Git silently works on the
 * checkout around it, so ask before anything is changed there. */
export const isOwnWorktree = (location: WorkspaceLocation, path: string): Promise<boolean> =>
  gitAt(location, path, ['rev-parse', '--show-prefix']).then(
    ({ stdout }) => stdout.trim() === '',
    () => false,
  )
