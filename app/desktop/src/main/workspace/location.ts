import { access, constants, opendir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, posix, resolve, sep } from 'node:path'
import {
  bindingLocation,
  bindingWorktreePath,
  isSshWorkspace,
  normalizeWorkspaceLocation,
} from '@quillmere/domain/workspace-location'
import type { TaskWorkspaceBinding, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { expandHome } from '../shell/home.ts'

/** Path of a folder, file or worktree, with the machine on which it is: this one or an SSH host. */
export interface LocatedPath {
  location: WorkspaceLocation
  path: string
}

/** Returns the location and path of a task's worktree. The path is empty if the task has no worktree. */
export const worktreeOf = (binding: TaskWorkspaceBinding | null | undefined): LocatedPath => ({
  location: bindingLocation(binding),
  path: bindingWorktreePath(binding),
})

/** Joins parts of a path. For an SSH host the separator is "/", even if the application runs on Windows. */
export const workspacePathJoin = (location: WorkspaceLocation, ...parts: string[]): string =>
  isSshWorkspace(location) ? posix.join(...parts) : resolve(...parts)

export const dirnameForLocation = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? posix.dirname(path) : dirname(resolve(path))

/** Returns the normal form of a path, for comparing it with other paths. The same folder can be written in several
 * ways: Windows and macOS ignore upper and lower case, and programs differ in how they write drives and separators.
 * macOS may also store "ü" as two characters where Git prints one. */
export function normalizeWorkspacePathForCompare(location: WorkspaceLocation, path: string): string {
  if (isSshWorkspace(location)) return posix.join(path, '.').normalize()
  const fullPath = resolve(path).normalize()
  return ['win32', 'darwin'].includes(process.platform) ? fullPath.toLowerCase() : fullPath
}

export const samePath = (location: WorkspaceLocation, left: string, right: string): boolean =>
  normalizeWorkspacePathForCompare(location, left) === normalizeWorkspacePathForCompare(location, right)

/** True if Windows reserves the name of a file for a device, such as "nul". That applies in every folder and with any
 * extension. Git cannot add such a file. Agents create "nul" by mistake when they redirect output as in `cmd.exe`, but
 * the command runs in Git's shell. */
export const isDeviceName = (location: WorkspaceLocation, path: string): boolean =>
  process.platform === 'win32' &&
  !isSshWorkspace(location) &&
  /(^|\/)(con|prn|aux|nul|com[1-9]|lpt[1-9]|conin\$|conout\$) *([.:/]|$)/i.test(path)

/** Returns a path with the separators that Git uses in its own files. */
export const pathForGit = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? path : path.replaceAll(sep, '/')

/** Returns the absolute form of a path that Git has printed. `basePath` is the folder in which Git ran, to which the
 * path may be relative. */
export function normalizeResolvedWorkspacePath(
  location: WorkspaceLocation,
  basePath: string,
  value: string,
): string {
  const path = value.trim()
  if (!path) return basePath
  if (!isSshWorkspace(location)) return resolve(basePath, path)
  return path.startsWith('/') ? path : posix.join(basePath, path)
}

export const expandLocalHome = (path: string): string => expandHome(path, process.env.HOME || homedir())

const folderTroubles: Record<string, string> = {
  ENOENT: 'No such directory',
  ENOTDIR: 'No such directory',
  EACCES: 'Permission denied',
  EPERM: 'Operation not permitted',
}

/** Rejects if a folder on this machine is missing or not writable. The messages are the same as for a folder on an SSH
 * host. */
export async function localDirectoryWritable(path: string): Promise<void> {
  const inWords = (error: NodeJS.ErrnoException) => {
    const trouble = folderTroubles[error.code ?? '']
    throw trouble ? new Error(`${trouble}: ${path}`) : error
  }
  const entry = await stat(path).catch(inWords)
  if (!entry.isDirectory()) throw new Error('Selected path is not a directory.')
  await access(path, constants.W_OK).catch(inWords)
  // macOS may deny access to the content of the folder. Git would then report that it contains no repository.
  await opendir(path).then((folder) => folder.close(), inWords)
}

/** Returns the README for the local placeholder folder of a remote workspace. It says where the files really are. */
export function remoteProxyReadme(location: WorkspaceLocation, projectName?: string): string {
  const normal = normalizeWorkspaceLocation(location)
  return [
    `# ${projectName?.trim() || 'Quillmere Project'} Remote Workspace Proxy`,
    '',
    'This directory is a Quillmere proxy for a remote SSH workspace.',
    '',
    `SSH target: ${normal.kind === 'ssh' ? normal.target : ''}`,
    '',
    'The source repository lives on the remote host. Do not treat this proxy directory as the repository checkout.',
    '',
  ].join('\n')
}
