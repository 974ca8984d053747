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

/** Where a task's worktree lies; without a path when it has none. */
export const worktreeOf = (binding: TaskWorkspaceBinding | null | undefined): LocatedPath => ({
  location: bindingLocation(binding),
  path: bindingWorktreePath(binding),
})

/** Joins by the rules of the place: POSIX on an SSH host, also from a Windows desktop. */
export const workspacePathJoin = (location: WorkspaceLocation, ...parts: string[]): string =>
  isSshWorkspace(location) ? posix.join(...parts) : resolve(...parts)

export const dirnameForLocation = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? posix.dirname(path) : dirname(resolve(path))

/** Two paths of one place are the same when these texts are equal. Windows and Macs do not care about capitals, and
 * programs write drives and folders now this way, now that. A Mac also keeps an umlaut as two characters, and Git tells
 * it as one. */
export function normalizeWorkspacePathForCompare(location: WorkspaceLocation, path: string): string {
  if (isSshWorkspace(location)) return posix.join(path, '.').normalize()
  const whole = resolve(path).normalize()
  return ['win32', 'darwin'].includes(process.platform) ? whole.toLowerCase() : whole
}

export const samePath = (location: WorkspaceLocation, left: string, right: string): boolean =>
  normalizeWorkspacePathForCompare(location, left) === normalizeWorkspacePathForCompare(location, right)

/** Windows keeps these names for devices, in every folder and with any ending, and Git takes no such file there. Agents
 * leave "nul" behind when they write for another shell than Git's. */
export const isDeviceName = (location: WorkspaceLocation, path: string): boolean =>
  process.platform === 'win32' &&
  !isSshWorkspace(location) &&
  /(^|\/)(con|prn|aux|nul|com[1-9]|lpt[1-9]|conin\$|conout\$) *([.:/]|$)/i.test(path)

/** As Git writes it into its own files, and looks for it there. */
export const pathForGit = (location: WorkspaceLocation, path: string): string =>
  isSshWorkspace(location) ? path : path.replaceAll(sep, '/')

/** A path that Git printed, absolute or relative to the folder it was asked in. */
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

/** Fails in the same words as an SSH host when the folder is missing or closed. */
export async function localDirectoryWritable(path: string): Promise<void> {
  const inWords = (error: NodeJS.ErrnoException) => {
    const trouble = folderTroubles[error.code ?? '']
    throw trouble ? new Error(`${trouble}: ${path}`) : error
  }
  const entry = await stat(path).catch(inWords)
  if (!entry.isDirectory()) throw new Error('Selected path is not a directory.')
  await access(path, constants.W_OK).catch(inWords)
  // macOS may hide what is in it, and Git then finds no repository there.
  await opendir(path).then((folder) => folder.close(), inWords)
}

/** What a local folder that stands in for a remote one says about itself. */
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
