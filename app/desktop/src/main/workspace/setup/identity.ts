import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { retryOnStaleLock } from '../git/locks.ts'
import { gitQueryAll, runGitInOrder } from '../git/query.ts'
import type { PreparedWorkspace } from '../git/run.ts'
import { failureText, pushStep, stoppable } from '../git/steps.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { isAbortError } from '../process.ts'

const MAX_IDENTITY_LENGTH = 200

/** Turns a value from the page into a single line of at most 200 characters. */
const normalizeGitIdentityValue = (value: unknown): string =>
  typeof value === 'string'
    ? value
        .trim()
        .replace(/[\r\n]/g, ' ')
        .slice(0, MAX_IDENTITY_LENGTH)
    : ''

/** Returns the author for commits, or undefined if the account has no email address. */
export function gitIdentity(input: Pick<WorkspaceSetupInput, 'gitUserName' | 'gitUserEmail'>) {
  const email = normalizeGitIdentityValue(input.gitUserEmail)
  if (!email) return undefined
  return {
    email,
    name: normalizeGitIdentityValue(input.gitUserName) || email.split('@')[0] || 'Quillmere User',
  }
}

/** Returns the signed-in account as the author for commits. If the account has no email address, reports a step and
 * returns undefined. */
export function identityOrStep(input: WorkspaceSetupInput) {
  const identity = gitIdentity(input)
  if (!identity)
    pushStep('info', 'Git user identity skipped: current account email is missing.', 'validating')
  return identity
}

/** Sets the signed-in account as the author of commits in a task's worktree. A worktree that already has an author
 * keeps it. The user's own checkout is not changed. */
export async function configureWorktreeGitIdentity(
  { location, gitStorePath }: PreparedWorkspace,
  input: WorkspaceSetupInput,
  worktreePath: string,
): Promise<void> {
  const identity = identityOrStep(input)
  if (!identity) return
  const checkout = { location, path: worktreePath }
  const shared = workspacePathJoin(location, gitStorePath, 'config')
  const settingPattern = '^(extensions[.]worktreeconfig|core[.](worktree|bare))$'
  const [settingsOutput, author] = await gitQueryAll(checkout, [
    ['config', '--file', shared, '--null', '--get-regexp', settingPattern],
    ['config', '--worktree', '--get-regexp', '^user[.](name|email)$'],
  ])
  if (author) return
  pushStep('info', `Configuring git user as ${identity.name} <${identity.email}>...`, 'validating')
  try {
    const changes = [
      ...(await enableWorktreeSettings(checkout, shared, settingsOutput)),
      ['--worktree', 'user.name', identity.name],
      ['--worktree', 'user.email', identity.email],
    ].map((args) => ['config', ...args])
    await retryOnStaleLock(checkout, () => runGitInOrder(checkout, changes, stoppable()))
    pushStep('success', 'Git user identity configured for this worktree.', 'validating')
  } catch (error) {
    if (isAbortError(error)) throw error
    const reason = failureText(error, 'git config failed')
    const message = `Worktree-local git config is unavailable. Commits carry Git's own user identity: ${reason}`
    pushStep('info', message, 'validating')
  }
}

/** Returns arguments for `git config` that allow each worktree to have its own settings (`extensions.worktreeConfig`).
 * From then on, Git applies all shared settings to every worktree. Some of them are only right for the main checkout,
 * such as `core.worktree`. These are moved to the main checkout's own settings. */
async function enableWorktreeSettings(
  checkout: LocatedPath,
  shared: string,
  settingsOutput = '',
): Promise<string[][]> {
  const settings = new Map(
    settingsOutput.split('\0').map((entry) => entry.split(/\n(.*)/s) as [string, string]),
  )
  const isAllowed = settings.get('extensions.worktreeconfig') === 'true'
  const movedSettings = [...settings].filter(
    ([name, value]) => name === 'core.worktree' || (name === 'core.bare' && value === 'true'),
  )
  const main = ['--file', `${shared}.worktree`]
  // If worktrees may have their own settings already, the main checkout may have some, too. Keep those.
  const names =
    isAllowed && movedSettings.length > 0 ? ['config', ...main, '--list', '--name-only'] : undefined
  const [own = ''] = names ? await gitQueryAll(checkout, [names]) : []
  return [
    ...movedSettings
      .filter(([name]) => !own.split('\n').includes(name))
      .map((setting) => [...main, ...setting]),
    ...(isAllowed ? [] : [['--file', shared, 'extensions.worktreeConfig', 'true']]),
    ...movedSettings.map(([name]) => ['--file', shared, '--unset-all', name]),
  ]
}
