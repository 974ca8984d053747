import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { retryOnStaleLock } from '../git/locks.ts'
import { gitQueryAll, runGitInOrder } from '../git/query.ts'
import type { PreparedWorkspace } from '../git/run.ts'
import { failureText, pushStep, stoppable } from '../git/steps.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { isAbortError } from '../process.ts'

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
export function identityOrStep(input: WorkspaceSetupInput) {
  const identity = gitIdentity(input)
  if (!identity)
    pushStep('info', 'Git user identity skipped: current account email is missing.', 'validating')
  return identity
}

/** For one worktree, so that commits there carry the signed-in account. The user's own checkout keeps its author, and so
 * does a worktree that has one already. */
export async function configureWorktreeGitIdentity(
  { location, gitStorePath }: PreparedWorkspace,
  input: WorkspaceSetupInput,
  worktreePath: string,
): Promise<void> {
  const identity = identityOrStep(input)
  if (!identity) return
  const checkout = { location, path: worktreePath }
  const shared = workspacePathJoin(location, gitStorePath, 'config')
  const question = '^(extensions[.]worktreeconfig|core[.](worktree|bare))$'
  const [told, author] = await gitQueryAll(checkout, [
    ['config', '--file', shared, '--null', '--get-regexp', question],
    ['config', '--worktree', '--get-regexp', '^user[.](name|email)$'],
  ])
  if (author) return
  pushStep('info', `Configuring git user as ${identity.name} <${identity.email}>...`, 'validating')
  try {
    const changes = [
      ...(await allowingWorktreeSettings(checkout, shared, told)),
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

/** Changes that let every worktree have settings of its own. From then on Git takes all shared ones for each worktree,
 * also those that tell where the main one lies: they have to move to that one's own settings. */
async function allowingWorktreeSettings(
  checkout: LocatedPath,
  shared: string,
  told = '',
): Promise<string[][]> {
  const settings = new Map(told.split('\0').map((entry) => entry.split(/\n(.*)/s) as [string, string]))
  const isAllowed = settings.get('extensions.worktreeconfig') === 'true'
  const moving = [...settings].filter(
    ([name, value]) => name === 'core.worktree' || (name === 'core.bare' && value === 'true'),
  )
  const main = ['--file', `${shared}.worktree`]
  // What is there holds already once settings of their own are allowed.
  const names = isAllowed && moving.length > 0 ? ['config', ...main, '--list', '--name-only'] : undefined
  const [own = ''] = names ? await gitQueryAll(checkout, [names]) : []
  return [
    ...moving.filter(([name]) => !own.split('\n').includes(name)).map((setting) => [...main, ...setting]),
    ...(isAllowed ? [] : [['--file', shared, 'extensions.worktreeConfig', 'true']]),
    ...moving.map(([name]) => ['--file', shared, '--unset-all', name]),
  ]
}
