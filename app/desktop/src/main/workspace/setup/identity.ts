import type { SetupStep, WorkspaceLocation, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { pastStaleLocks } from '../git/locks.ts'
import { gitAt } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { isAbortError } from '../process.ts'
import type { SetupOptions } from './repository.ts'

const MAX_IDENTITY_LENGTH = 200

/** One line of at most 200 characters. */
const normalizeGitIdentityValue = (value: unknown): string =>
  typeof value === 'string'
    ? value
        .trim()
        .replace(/[\r\n]/g, ' ')
        .slice(0, MAX_IDENTITY_LENGTH)
    : ''

/** Nothing without an e-mail address. */
export function gitIdentity(input: Pick<WorkspaceSetupInput, 'gitUserName' | 'gitUserEmail'>) {
  const email = normalizeGitIdentityValue(input.gitUserEmail)
  if (!email) return undefined
  return {
    email,
    name: normalizeGitIdentityValue(input.gitUserName) || email.split('@')[0] || 'Quillmere User',
  }
}

type Config = (...args: string[]) => Promise<unknown>

const configOf =
  (location: WorkspaceLocation, path: string, options: SetupOptions): Config =>
  (...args) =>
    pastStaleLocks(location, options.signal, () => gitAt(location, path, ['config', ...args], options))

async function writeIdentity(config: Config, identity: { name: string; email: string }): Promise<void> {
  // One after the other: each takes the lock of the file.
  await config('user.name', identity.name)
  await config('user.email', identity.email)
}

function identityOrStep(input: WorkspaceSetupInput, steps: SetupStep[]) {
  const identity = gitIdentity(input)
  if (!identity)
    pushStep(steps, 'info', 'Git user identity skipped: current account email is missing.', 'validating')
  return identity
}

/** For the whole repository; used for the first commit of an empty one. */
export async function configureRepositoryGitIdentity(
  location: WorkspaceLocation,
  input: WorkspaceSetupInput,
  checkout: string,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<void> {
  const identity = identityOrStep(input, steps)
  if (!identity) return
  await writeIdentity(configOf(location, checkout, options), identity)
  pushStep(steps, 'success', 'Git user identity configured for repository initialization.', 'validating')
}

/** For one worktree, so that commits there carry the signed-in account. */
export async function configureWorktreeGitIdentity(
  location: WorkspaceLocation,
  input: WorkspaceSetupInput,
  worktreePath: string,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<void> {
  const identity = identityOrStep(input, steps)
  if (!identity) return
  const config = configOf(location, worktreePath, options)
  pushStep(steps, 'info', `Configuring git user as ${identity.name} <${identity.email}>...`, 'validating')
  try {
    await config('extensions.worktreeConfig', 'true')
    await writeIdentity((...args) => config('--worktree', ...args), identity)
    pushStep(steps, 'success', 'Git user identity configured for this worktree.', 'validating')
  } catch (error) {
    if (isAbortError(error)) throw error
    const message =
      'Worktree-local git config is unavailable. Falling back to repository-local git user identity.'
    pushStep(steps, 'info', message, 'validating')
    await writeIdentity(config, identity)
    pushStep(steps, 'success', 'Git user identity configured for this repository.', 'validating')
  }
}
