import { posix } from 'node:path'
import { withoutUrlCredentials } from '@quillmere/domain/secrets'
import { checkedSshTarget } from '@quillmere/domain/workspace-location'
import type {
  DirectoryDetectionRequest,
  DirectoryDetectionResult,
  RemoteDirectoryListing,
  RemoteDirectoryRequest,
  RemotePathValidation,
  WorkspaceLocation,
} from '@quillmere/domain/workspace-records'
import { quillmereHomePath, quillmereWorkspacesPath } from '../../shell/home.ts'
import { isPathInside } from '../../shell/path-inside.ts'
import { createWorkspaceExecutor, resolveWorkspacePath, workspaceDirectoryWritable } from '../executor.ts'
import { normalizeGitErrorMessage } from '../git/run.ts'
import { failureText } from '../git/steps.ts'
import { ensureGitAvailable, ensureWorkspaceAvailable } from '../git/tools.ts'
import { workspacePathJoin } from '../location.ts'
import { formatSshError } from '../ssh.ts'
import { settleBoth } from './checkout-lock.ts'
import { repositoryDirectoryName, withProxyPath } from './input.ts'
import { NoCheckoutError, OriginMismatchError, readExistingRepository } from './repository.ts'

/** Detects whether the folder that the user has chosen for a task is a checkout of the project, or an ordinary folder
 * into which the project can be cloned. */
export async function detectWorkspaceDirectory(
  request: DirectoryDetectionRequest,
): Promise<DirectoryDetectionResult> {
  const { repositoryUrl, projectName } = request
  let isUnreachable = true
  try {
    const location = withProxyPath(request.location, 'directory-detection', 'workspace')
    await ensureWorkspaceAvailable(location)
    isUnreachable = false
    const path = await resolveWorkspacePath(location, request.path || '~')
    const [, checkout] = await settleBoth(
      ensureGitAvailable(location),
      readExistingRepository({ location, path }, repositoryUrl).catch((error) => {
        if (error instanceof NoCheckoutError) return error
        throw error
      }),
    )
    if (!(checkout instanceof NoCheckoutError)) {
      const { topLevel, isMain } = checkout
      const found = { ok: true, path: topLevel, existingRepoPath: topLevel }
      return { ...found, setupMode: 'existing-repo', isMainWorktree: isMain }
    }
    if (isOwnData(location, path))
      throw new Error('Quillmere keeps its own data in this directory. Choose another one.')
    await workspaceDirectoryWritable(location, path)
    const clonePath = workspacePathJoin(location, path, repositoryDirectoryName(repositoryUrl, projectName))
    const found = { ok: true, path, projectRoot: path, clonePath }
    return {
      ...found,
      setupMode: 'managed-clone',
      ...(checkout instanceof OriginMismatchError &&
        checkout.isTopLevel && { originMismatch: withoutUrlCredentials(checkout.origin) }),
    }
  } catch (error) {
    const text = failureText(error, 'Unable to inspect workspace directory.')
    return { ok: false, path: request.path ?? '', error: text, ...(isUnreachable && { isUnreachable }) }
  }
}

/** True if a path is in the application's data folder (`~/.quillmere`). A task must not work there, because users
 * delete this folder to start over. The subfolder in which the application clones projects by default is allowed. */
const isOwnData = (location: WorkspaceLocation, path: string) =>
  location.kind === 'local' &&
  isPathInside(quillmereHomePath(), path) &&
  !isPathInside(quillmereWorkspacesPath(), path)

/** Lists the subfolders of a folder on an SSH host. The user chooses one of them. */
export async function listRemoteWorkspaceDirectories(input: {
  target: string
  path?: string
}): Promise<RemoteDirectoryListing> {
  try {
    const location: WorkspaceLocation = { kind: 'ssh', target: checkedSshTarget(input.target) }
    const path = await resolveWorkspacePath(location, input.path ?? '~')
    const entries = await createWorkspaceExecutor(location).listDirectories(path)
    return { ok: true, path, ...(path !== '/' && { parentPath: posix.dirname(path) }), entries }
  } catch (error) {
    return { ok: false, path: input.path || '~', entries: [], error: formatSshError(error) }
  }
}

async function checkRemote(
  request: RemoteDirectoryRequest,
  proxyIds: [string, string],
  check: (location: WorkspaceLocation, path: string) => Promise<unknown>,
): Promise<RemotePathValidation> {
  const { target, path = '~' } = request
  try {
    const location = withProxyPath({ kind: 'ssh', target }, ...proxyIds)
    await ensureWorkspaceAvailable(location)
    const resolved = await resolveWorkspacePath(location, path)
    await check(location, resolved)
    return { ok: true, path: resolved }
  } catch (error) {
    const text = failureText(error, 'Remote directory validation failed.')
    return { ok: false, path, error: normalizeGitErrorMessage(text, { kind: 'ssh', target }) }
  }
}

export const validateRemoteWorkspaceDirectory = (request: RemoteDirectoryRequest) =>
  checkRemote(request, ['validation', 'validation'], (location, path) =>
    request.mode === 'managed-clone'
      ? workspaceDirectoryWritable(location, path)
      : readExistingRepository({ location, path }, request.repositoryUrl ?? ''),
  )

/** Checks that the folder which the user has chosen for quick messages exists on the SSH host and is writable. */
export const validateRemoteWorkspacePath = (request: { target: string; path?: string }) =>
  checkRemote(request, ['quick-message-validation', 'workspace'], workspaceDirectoryWritable)
