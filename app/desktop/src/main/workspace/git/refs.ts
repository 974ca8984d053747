import { plainBranchName } from '@quillmere/domain/origin-branch'
import type { LocatedPath } from '../location.ts'
import { fetchOriginBranch } from './fetch.ts'
import { gitAt, type PreparedWorkspace } from './run.ts'
import { throwIfStopped } from './steps.ts'

export const outputLines = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

/** The refs that a name may mean, the best first. */
const refsNamed = (name: string) => [
  `refs/remotes/origin/${name}`,
  `refs/heads/${name}`,
  `origin/${name}`,
  name,
]

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )

/** Whether a ref exists in a checkout or worktree. */
export const resolvePreparedRef = async (worktree: LocatedPath, ref: string): Promise<boolean> =>
  // Git would take a name that begins with a hyphen for an option.
  !ref.startsWith('-') && (await succeeds(gitAt(worktree, ['rev-parse', '--verify', '--quiet', ref])))

async function firstRef(worktree: LocatedPath, refs: string[]): Promise<string> {
  for (const ref of refs) if (await resolvePreparedRef(worktree, ref)) return ref
  return ''
}

/** The ref that a base or target branch means in a checkout or worktree, or nothing. */
export const resolveOptionalBaseRef = (worktree: LocatedPath, branch: string): Promise<string> =>
  firstRef(worktree, refsNamed(plainBranchName(branch)))

/** Takes the name as it is given, a prefix included. */
export async function resolveWorktreeBaseRef(worktree: LocatedPath, baseBranch: string): Promise<string> {
  const ref = await firstRef(worktree, refsNamed(baseBranch))
  if (!ref) throw new Error(`Base branch ${baseBranch} was not found in worktree.`)
  return ref
}

/** Whether origin has a branch. Shallow and single-branch checkouts fetch only some, so a branch that is not here
 * is asked for once. Fails when nobody can tell. */
export async function originHasBranch(worktree: LocatedPath, branch: string): Promise<boolean> {
  if (await resolvePreparedRef(worktree, `refs/remotes/origin/${branch}`)) return true
  throwIfStopped()
  return fetchOriginBranch(worktree, branch)
}

/** The branches of origin that were fetched, without "origin/". */
export const fetchedOriginBranches = (prepared: PreparedWorkspace): Promise<string[]> =>
  gitAt(prepared, ['for-each-ref', '--format=%(refname)', 'refs/remotes/origin']).then(
    ({ stdout }) =>
      outputLines(stdout)
        .map((ref) => ref.slice('refs/remotes/origin/'.length))
        .filter((name) => name !== 'HEAD'),
    () => [],
  )

/** The fallback stands in for a detached HEAD and for a Git that fails. */
export const readCurrentBranch = (worktree: LocatedPath, fallback: string): Promise<string> =>
  gitAt(worktree, ['branch', '--show-current']).then(
    ({ stdout }) => stdout.trim() || fallback,
    () => fallback,
  )

export async function readShortHead(worktree: LocatedPath): Promise<string> {
  return (await gitAt(worktree, ['rev-parse', '--short', 'HEAD'])).stdout.trim()
}

export const gitLocalBranchExists = (worktree: LocatedPath, branch: string): Promise<boolean> =>
  resolvePreparedRef(worktree, `refs/heads/${branch}`)
