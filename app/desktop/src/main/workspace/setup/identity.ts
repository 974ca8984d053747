import type { SetupStep, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { pastStaleLocks } from '../git/locks.ts'
import { gitAt, type PreparedWorkspace } from '../git/run.ts'
import { failureText, pushStep } from '../git/steps.ts'
import { workspacePathJoin } from '../location.ts'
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

/** The signed-in account as Git's author, or a step that says why not. */
export function identityOrStep(input: WorkspaceSetupInput, steps: SetupStep[]) {
  const identity = gitIdentity(input)
  if (!identity)
    pushStep(steps, 'info', 'Git user identity skipped: current account email is missing.', 'validating')
  return identity
}

/** For one worktree, so that commits there carry the signed-in account. The user's own checkout keeps its author. */
export async function configureWorktreeGitIdentity(
  { location, gitStorePath }: PreparedWorkspace,
  input: WorkspaceSetupInput,
  worktreePath: string,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<void> {
  const identity = identityOrStep(input, steps)
  if (!identity) return
  const config: Config = async (...args) => {
    const work = () => gitAt(location, worktreePath, ['config', ...args], options)
    return (await pastStaleLocks(location, worktreePath, options.signal, work)).stdout
  }
  pushStep(steps, 'info', `Configuring git user as ${identity.name} <${identity.email}>...`, 'validating')
  try {
    await allowWorktreeSettings(config, workspacePathJoin(location, gitStorePath, 'config'))
    // One after the other: each takes the lock of the file.
    await config('--worktree', 'user.name', identity.name)
    await config('--worktree', 'user.email', identity.email)
    pushStep(steps, 'success', 'Git user identity configured for this worktree.', 'validating')
  } catch (error) {
    if (isAbortError(error)) throw error
    const reason = failureText(error, 'git config failed')
    const message = `Worktree-local git config is unavailable. Commits carry Git's own user identity: ${reason}`
    pushStep(steps, 'info', message, 'validating')
  }
}

type Config = (...args: string[]) => Promise<string>

/** Lets every worktree have settings of its own. From then on Git takes all shared ones for each worktree, also those
 * that tell where the main one lies: they have to move to that one's own settings. */
async function allowWorktreeSettings(config: Config, shared: string): Promise<void> {
  const own = `${shared}.worktree`
  const question = '^(extensions[.]worktreeconfig|core[.](worktree|bare))$'
  const listed = await config('--file', shared, '--null', '--get-regexp', question).catch(() => '')
  const settings = new Map(listed.split('\0').map((entry) => entry.split(/\n(.*)/s) as [string, string]))
  const isAllowed = settings.get('extensions.worktreeconfig') === 'true'
  const moving = [...settings].filter(
    ([name, value]) => name === 'core.worktree' || (name === 'core.bare' && value === 'true'),
  )
  for (const [name, value] of moving) {
    const isThere = isAllowed && (await config('--file', own, '--get', name).catch(() => ''))
    if (!isThere) await config('--file', own, name, value)
  }
  if (!isAllowed) await config('--file', shared, 'extensions.worktreeConfig', 'true')
  for (const [name] of moving) await config('--file', shared, '--unset-all', name)
}
