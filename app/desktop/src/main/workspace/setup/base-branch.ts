import { plainBranchName } from '@quillmere/domain/origin-branch'
import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { fetchOriginBranch } from '../git/fetch.ts'
import {
  currentBranchArgs,
  fetchedOriginBranches,
  originHasBranch,
  outputLines,
  resolveOptionalBaseRef,
  resolvePreparedRef,
} from '../git/refs.ts'
import { gitAt, type PreparedWorkspace } from '../git/run.ts'
import { pushStep, stoppable, throwIfStopped } from '../git/steps.ts'
import { runExclusive } from './checkout-lock.ts'
import { initializeEmptyRepository } from './first-commit.ts'

/** Branch from which the branch of a new task starts. */
export interface BaseBranchChoice {
  /** Name of the branch. It is stored with the task. */
  branch: string
  ref: string
  preferredBranch: string
}

const noBase = 'No usable base branch was found in repository.'

/** Returns the preferred base branch, or another one if the repository does not have it. If the repository has no
 * commits at all, creates the first one. */
export async function ensureBaseBranchReady(
  prepared: PreparedWorkspace,
  preferredBranch: string,
  input: WorkspaceSetupInput,
): Promise<BaseBranchChoice> {
  const preferred = async (): Promise<BaseBranchChoice | undefined> => {
    const ref = await findBaseRef(prepared, preferredBranch)
    if (!ref) return undefined
    if (!ref.startsWith('refs/remotes/')) {
      const message = `Origin has no branch ${plainBranchName(preferredBranch)}. The task starts from your local one, which may be out of date.`
      pushStep('info', message, 'validating')
    }
    return { branch: preferredBranch, ref, preferredBranch }
  }
  const found = await preferred()
  if (found) return found

  if (!(await hasCommits(prepared))) {
    throwIfStopped()
    if (!(await originHasAnyBranch(prepared)))
      return runExclusive(prepared, async () => {
        // Check again: another set-up may have created the first commit while this one waited.
        if (!(await hasCommits(prepared)))
          await initializeEmptyRepository(prepared, plainBranchName(preferredBranch), input)
        const choice = await preferred()
        if (choice) return choice
        throw new Error(
          `Base branch ${preferredBranch} was not found after initializing the empty repository.`,
        )
      })
    // Origin has branches, but this checkout knows none: the clone was interrupted, or the user's Git settings make it
    // fetch only certain branches. So fetch all.
    await fetchOriginBranch(prepared, '*')
    const fetched = await preferred()
    if (fetched) return fetched
  }
  const fallback = await resolveFallbackBaseRef(prepared, preferredBranch)
  if (!fallback) throw new Error(noBase)
  const message = `Base branch ${preferredBranch} was not found. Using ${fallback.branch} instead.`
  pushStep('info', message, 'validating')
  return fallback
}

/** Returns the ref of a base branch, or an empty text if there is none. If the branch is on origin but was never
 * fetched, fetches it. */
export async function findBaseRef(prepared: PreparedWorkspace, branch: string): Promise<string> {
  const ref = await resolveOptionalBaseRef(prepared, branch)
  if (ref) return ref
  const name = plainBranchName(branch)
  const there = await originHasBranch(prepared, name)
  return there ? `refs/remotes/origin/${name}` : ''
}

// True if the repository has a commit. Throws if Git fails, as `originHasAnyBranch` does: an error must not make a
// repository look empty, because an empty one gets a first commit.
const hasCommits = async (prepared: PreparedWorkspace) =>
  (await gitAt(prepared, ['rev-list', '--all', '--max-count=1'])).stdout.trim() !== ''

const originHasAnyBranch = async (prepared: PreparedWorkspace) =>
  (await gitAt(prepared, ['ls-remote', '--heads', 'origin'], stoppable())).stdout.trim() !== ''

async function resolveFallbackBaseRef(
  prepared: PreparedWorkspace,
  preferredBranch: string,
): Promise<BaseBranchChoice | undefined> {
  const ask = (...args: string[]) =>
    gitAt(prepared, args).then(
      ({ stdout }) => outputLines(stdout),
      () => [],
    )
  const [originHead, current, fetched, local] = await Promise.all([
    ask('symbolic-ref', '--quiet', 'refs/remotes/origin/HEAD'),
    ask(...currentBranchArgs),
    fetchedOriginBranches(prepared),
    ask('for-each-ref', '--format=%(refname)', 'refs/heads'),
  ])
  const names = [...originHead, ...current, 'master', 'trunk', 'develop', 'dev', ...fetched, ...local]
  const candidates = new Set(names.map(plainBranchName))
  for (const name of ['', 'HEAD', preferredBranch]) candidates.delete(name)
  for (const branch of candidates) {
    const ref = await resolveOptionalBaseRef(prepared, branch)
    if (ref) return { branch, ref, preferredBranch }
  }
  return (await resolvePreparedRef(prepared, 'HEAD'))
    ? { branch: 'HEAD', ref: 'HEAD', preferredBranch }
    : undefined
}
