import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { normalizeRepositoryUrl } from '@quillmere/domain/repository-url'
import type { SetupStep, WorkspaceLocation, WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor, resolveWorkspacePath } from '../executor.ts'
import { askGit } from '../git/ask.ts'
import { fetchOriginRefs, remotesArgs } from '../git/fetch.ts'
import { type GitOptions, gitAt, gitQuery, type PreparedWorkspace, runGit } from '../git/run.ts'
import { failureText, progressSteps, pushStep } from '../git/steps.ts'
import {
  dirnameForLocation,
  normalizeResolvedWorkspacePath,
  samePath,
  workspacePathJoin,
} from '../location.ts'
import { isAbortError, throwIfAborted } from '../process.ts'
import { isUnreachable } from '../ssh.ts'
import { cloneRepository } from './clone.ts'
import { repositoryDirectoryName } from './input.ts'
import { together } from './turns.ts'

export interface SetupOptions {
  signal?: AbortSignal
}

const notARepository = 'Selected directory is not a git working repository.'

const preparedWorkspace = (
  source: PreparedWorkspace['source'],
  location: WorkspaceLocation,
  checkout: string,
  gitStorePath: string,
): PreparedWorkspace => ({
  source,
  location,
  projectRoot: dirnameForLocation(location, checkout),
  projectLocalPath: checkout,
  gitStorePath,
  worktreesRoot: workspacePathJoin(location, checkout, '.worktrees'),
  commandMode: 'worktree',
  commandCwd: checkout,
})

/** Where the clone lies that the application keeps for a project. */
export async function managedClonePath(
  location: WorkspaceLocation,
  input: Pick<WorkspaceSetupInput, 'projectRoot' | 'repositoryUrl' | 'projectName'>,
): Promise<string> {
  const root = await resolveWorkspacePath(location, input.projectRoot ?? '')
  return workspacePathJoin(location, root, repositoryDirectoryName(input.repositoryUrl, input.projectName))
}

/** Clones the project, or takes the clone that is there. */
export async function prepareManagedClone(
  input: WorkspaceSetupInput,
  location: WorkspaceLocation,
  clonePath: string,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<PreparedWorkspace> {
  const executor = createWorkspaceExecutor(location)
  await executor.mkdir(dirnameForLocation(location, clonePath))
  pushStep(steps, 'info', 'Preparing managed project workspace...', 'validating')
  let gitStorePath = workspacePathJoin(location, clonePath, '.git')
  if (await executor.isThere(clonePath)) {
    pushStep(steps, 'info', 'Managed repository already exists. Reusing it.', 'validating')
    const checkout = await readExistingRepository(location, clonePath, input.repositoryUrl, options)
    // Git also works in a plain folder inside another checkout.
    if (!checkout.isTopLevel) throw new Error(notARepository)
    gitStorePath = checkout.gitStorePath
  } else {
    pushStep(steps, 'info', `Cloning repository into ${clonePath}...`, 'cloning')
    await cloneRepository(location, input.repositoryUrl, clonePath, steps, {
      ...options,
      onProgress: progressSteps(steps, 'cloning'),
    })
  }
  const prepared = preparedWorkspace('managed-repo', location, clonePath, gitStorePath)
  await makeReady(prepared, steps, options)
  return prepared
}

/** Takes the checkout that the user chose, from any folder inside it or inside one of its worktrees. */
export async function prepareExistingRepo(
  input: WorkspaceSetupInput,
  location: WorkspaceLocation,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<PreparedWorkspace> {
  const path = await resolveWorkspacePath(location, input.existingRepoPath ?? '')
  const prepared = await resolveExistingRepositoryWorkspace(
    location,
    path,
    input.repositoryUrl,
    steps,
    options,
  )
  pushStep(steps, 'info', 'Using existing git repository.', 'validating')
  pushStep(steps, 'info', prepared.projectLocalPath, 'validating')
  await makeReady(prepared, steps, options)
  return prepared
}

/** The primary checkout of the repository that holds a path. Changes nothing. */
export async function resolveExistingRepositoryWorkspace(
  location: WorkspaceLocation,
  path: string,
  expectedUrl: string,
  steps: SetupStep[],
  options: SetupOptions = {},
): Promise<PreparedWorkspace> {
  pushStep(steps, 'info', 'Validating existing git repository...', 'validating')
  if (location.kind === 'local' && (await findBareGitStoreAncestor(path, options)))
    throw new Error('Selected directory is a bare git object store. Select a normal Git checkout instead.')
  const { topLevel, gitStorePath, remotes } = await readExistingRepository(
    location,
    path,
    expectedUrl,
    options,
  )
  const primary = await resolvePrimaryRepositoryPath(location, topLevel, gitStorePath)
  return { ...preparedWorkspace('existing-repo', location, primary, gitStorePath), remotes }
}

/** The checkout that holds a path, if it is one of the expected repository. */
export async function readExistingRepository(
  location: WorkspaceLocation,
  path: string,
  expectedUrl: string,
  options: GitOptions = {},
) {
  const question = ['--show-toplevel', '--git-common-dir', '--show-prefix', '--absolute-git-dir']
  const places = ['rev-parse', ...question]
  const [told, remotes] = await askGit(location, path, [places, remotesArgs])
  const url = 'remote.origin.url\n'
  const originUrl = remotes
    ?.split('\0')
    .findLast((setting) => setting.startsWith(url))
    ?.slice(url.length)
  throwIfAborted(options.signal)
  const answer =
    told ??
    // Git says best why it cannot tell.
    (await gitAt(location, path, places).catch((error) => failWithoutRepository(location, path, error)))
      .stdout
  const [top = '', common = '', prefix = '', gitDir = ''] = answer.split('\n')
  if (!common.trim()) throw new Error('Unable to resolve git common directory.')
  const isExpected = normalizeRepositoryUrl(originUrl ?? '') === normalizeRepositoryUrl(expectedUrl)
  if (!originUrl || !isExpected) await checkUsedOrigin(location, path, expectedUrl, options)
  const topLevel = normalizeResolvedWorkspacePath(location, path, top)
  // Git answers relative to the folder it was asked in, links resolved.
  const askedIn = workspacePathJoin(location, topLevel, prefix)
  const gitStorePath = normalizeResolvedWorkspacePath(location, askedIn, common)
  const isMain = samePath(location, gitDir.trim(), gitStorePath)
  return { topLevel, gitStorePath, isTopLevel: !prefix, isMain, remotes }
}

/** Compares the addresses that Git really uses: users have rules that rewrite them. */
async function checkUsedOrigin(
  location: WorkspaceLocation,
  path: string,
  expectedUrl: string,
  options: GitOptions,
): Promise<void> {
  const [origin, expected] = await Promise.all([
    gitQuery(location, path, ['remote', 'get-url', 'origin'], options).catch((error) => {
      throw isAbortError(error) ? error : new Error('Selected repository does not have an origin remote.')
    }),
    gitQuery(location, path, ['ls-remote', '--get-url', '--', expectedUrl], options).catch(() => undefined),
  ])
  const originUrl = origin.stdout.trim()
  const known = [expectedUrl, expected?.stdout.trim() ?? ''].map(normalizeRepositoryUrl)
  if (originUrl && expectedUrl && !known.includes(normalizeRepositoryUrl(originUrl)))
    throw new Error(`Selected repository origin does not match this project: ${originUrl}`)
}

/** Git looks into no repository that belongs to somebody else, and says how to allow it. */
export const isForeignRepository = (error: unknown): boolean =>
  error instanceof Error && error.message.includes('safe.directory')

/** A host that cannot be reached says nothing about the folder. */
async function failWithoutRepository(
  location: WorkspaceLocation,
  path: string,
  error: unknown,
): Promise<never> {
  if (isAbortError(error) || isUnreachable(error) || isForeignRepository(error)) throw error
  if (await createWorkspaceExecutor(location).isThere(path)) throw new Error(notARepository)
  throw new Error(`No such directory: ${path}. If it was moved, reset the task and choose its new place.`)
}

/** The top folder of the working tree that holds a path. */
async function resolveRepositoryTopLevel(location: WorkspaceLocation, path: string): Promise<string> {
  const answer = await gitAt(location, path, ['rev-parse', '--show-toplevel'])
  return normalizeResolvedWorkspacePath(location, path, answer.stdout)
}

async function resolvePrimaryRepositoryPath(
  location: WorkspaceLocation,
  topLevel: string,
  gitStorePath: string,
): Promise<string> {
  if (!/[\\/]\.git$/.test(gitStorePath))
    throw new Error(
      'Selected directory belongs to a legacy bare-store workspace. Select a normal Git checkout instead.',
    )
  const parent = dirnameForLocation(location, gitStorePath)
  if (samePath(location, parent, topLevel)) return topLevel
  return resolveRepositoryTopLevel(location, parent).catch(() => {
    throw new Error('Unable to resolve the primary Git checkout for the selected directory.')
  })
}

/** The nearest bare repository at or above a local path. */
async function findBareGitStoreAncestor(path: string, options: GitOptions): Promise<string | undefined> {
  for (let folder = resolve(path); ; folder = dirname(folder)) {
    // Git itself asks for this file first, so most folders need no Git.
    if (existsSync(join(folder, 'HEAD')) && (await isBareGitStore(folder, options))) return folder
    if (folder === dirname(folder)) return undefined
  }
}

const isBareGitStore = (path: string, options: GitOptions) =>
  runGit(['--git-dir', path, 'rev-parse', '--is-bare-repository'], dirname(path), options).then(
    ({ stdout }) => stdout.trim() === 'true',
    () => false,
  )

/** Fetches while the folder of the task worktrees is made. */
async function makeReady(
  prepared: PreparedWorkspace,
  steps: SetupStep[],
  options: SetupOptions,
): Promise<void> {
  await together(ensureWorktreesRoot(prepared), fetchOrigin(prepared, steps, options))
}

/** Makes the folder of the task worktrees and hides it from the checkout around it. */
async function ensureWorktreesRoot({
  location,
  worktreesRoot,
  gitStorePath,
}: PreparedWorkspace): Promise<void> {
  const executor = createWorkspaceExecutor(location)
  const exclude = workspacePathJoin(location, gitStorePath, 'info', 'exclude')
  await together(executor.mkdir(worktreesRoot), executor.addLine(exclude, '/.worktrees/'))
}

/** Brings the remote branches up to date if it can; without a network the work goes on with what is there. */
export async function fetchOrigin(
  prepared: PreparedWorkspace,
  steps: SetupStep[],
  options: SetupOptions = {},
): Promise<void> {
  pushStep(steps, 'info', 'Fetching origin...', 'fetching')
  const onProgress = progressSteps(steps, 'fetching')
  try {
    await fetchOriginRefs(
      prepared.location,
      prepared.commandCwd,
      { ...options, onProgress },
      prepared.remotes,
    )
  } catch (error) {
    if (isAbortError(error)) throw error
    pushStep(steps, 'info', `Fetch skipped: ${failureText(error, 'fetch failed')}`, 'fetching')
  }
}
