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

/** A folder, file or worktree on this machine or on an SSH host. */
export interface LocatedPath {
  location: WorkspaceLocation
  path: string
}

/** Returns the location and path of a task's worktree. The path is empty if the task has no worktree. */
export const worktreeOf = (binding: TaskWorkspaceBinding | null | undefined): LocatedPath => ({
  location: bindingLocation(binding),
  path: bindingWorktreePath(binding),
})

/** Joins paths by the rules of the location: POSIX for an SSH host, even from a Windows desktop. */
export const workspacePathJoin = (location: WorkspaceLocation, ...parts: string[]): string =>
  isSshWorkspace(location) ? posix.join(...parts) : resolve(...parts)

export const dirnameForLocation = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? posix.dirname(path) : dirname(resolve(path))

/** Returns the same text for all spellings of a path in one location. Windows and macOS ignore letter case, and
 * programs differ in how they write drives and folders. macOS may also store an umlaut as two characters where Git
 * prints one. */
export function normalizeWorkspacePathForCompare(location: WorkspaceLocation, path: string): string {
  if (isSshWorkspace(location)) return posix.join(path, '.').normalize()
  const whole = resolve(path).normalize()
  return ['win32', 'darwin'].includes(process.platform) ? whole.toLowerCase() : whole
}

export const samePath = (location: WorkspaceLocation, left: string, right: string): boolean =>
  normalizeWorkspacePathForCompare(location, left) === normalizeWorkspacePathForCompare(location, right)

/** True for names that Windows reserves for devices, in every folder and with any extension. Git cannot add a file with
 * such a name. Agents create "nul" by mistake when they write commands for a shell other than Git's. */
export const isDeviceName = (location: WorkspaceLocation, path: string): boolean =>
  process.platform === 'win32' &&
  !isSshWorkspace(location) &&
  /(^|\/)(con|prn|aux|nul|com[1-9]|lpt[1-9]|conin\$|conout\$) *([.:/]|$)/i.test(path)

/** Returns a path in the form that Git writes to its own files and expects there. */
export const pathForGit = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? path : path.replaceAll(sep, '/')

/** Returns the absolute path for one that Git printed, which may be relative to the folder where Git ran. */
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

/** Rejects if the folder is missing or not writable, with the same messages as for an SSH host. */
export async function localDirectoryWritable(path: string): Promise<void> {
  const inWords = (error: NodeJS.ErrnoException) => {
    const trouble = folderTroubles[error.code ?? '']
    throw trouble ? new Error(`${trouble}: ${path}`) : error
  }
  const entry = await stat(path).catch(inWords)
  if (!entry.isDirectory()) throw new Error('Selected path is not a directory.')
  await access(path, constants.W_OK).catch(inWords)
  // macOS may hide the contents of the folder, and Git then finds no repository there.
  await opendir(path).then((folder) => folder.close(), inWords)
}

/** Returns the README for a local folder that stands in for a workspace on an SSH host. */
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
