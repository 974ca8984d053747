import { resolve } from 'node:path'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { DirectoryEntry, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { localExecutor } from './local-executor.ts'
import { expandLocalHome, localDirectoryWritable } from './location.ts'
import type { CommandOutput } from './process.ts'
import type { SshOptions } from './ssh.ts'
import { createSshExecutor } from './ssh-executor.ts'

const MAX_LISTED_DIRECTORIES = 200

export interface ExecOptions extends SshOptions {
  cwd?: string
  command: string
  args?: readonly string[]
}

export interface MissingFiles {
  folders?: string[]
  /** A file is left out when it is there, or when one of `unless` is. */
  files: { path: string; contents: string; unless?: string[] }[]
}

/** Runs commands and touches files in one place, on this machine or on an SSH host. */
export interface WorkspaceExecutor {
  location: WorkspaceLocation
  exec(options: ExecOptions): Promise<CommandOutput>
  /** False also when nobody can tell. Never decide by it what may be written. */
  exists(path: string): Promise<boolean>
  /** Like `exists`, but fails when nobody can tell. */
  isThere(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  readTextFile(path: string): Promise<string>
  /** Replaces the file. */
  writeTextFile(path: string, contents: string): Promise<void>
  /** Makes folders and files below `root` where nothing is, and answers those it made. Goes through no link, and
   * paths are relative to `root`. */
  createMissing(root: string, missing: MissingFiles): Promise<string[]>
  /** Adds a line at the end of a file that has it nowhere. */
  addLine(path: string, line: string): Promise<void>
  listDirectories(path: string): Promise<DirectoryEntry[]>
}

export function createWorkspaceExecutor(location: WorkspaceLocation | null | undefined): WorkspaceExecutor {
  const normal = normalizeWorkspaceLocation(location)
  return normal.kind === 'ssh' ? createSshExecutor(normal) : localExecutor
}

export const sortedDirectories = (entries: DirectoryEntry[]) =>
  entries.sort((left, right) => left.name.localeCompare(right.name)).slice(0, MAX_LISTED_DIRECTORIES)

export const throughLink = (path: string) => `Nothing is written through the symbolic link ${path}.`

const remotePathResolveScript = `case $1 in
  ''|'~') printf '%s\\n' "$HOME" ;;
  '~/'*) printf '%s/%s\\n' "$HOME" "\${1#??}" ;;
  /*) printf '%s\\n' "$1" ;;
  *) printf '%s/%s\\n' "$(pwd)" "$1" ;;
esac`

/** The absolute path that a path typed by the user names on the host. */
export async function resolveRemotePath(executor: WorkspaceExecutor, path: string): Promise<string> {
  const requested = path.trim() || '~'
  const { stdout } = await executor.exec({
    command: 'sh',
    args: ['-c', remotePathResolveScript, 'quillmere-resolve-path', requested],
    timeoutMs: 15_000,
  })
  const resolved = stdout.trim()
  if (!resolved.startsWith('/')) throw new Error(`Unable to resolve remote path: ${requested}`)
  return resolved
}

/** The absolute path that a path typed by the user names. */
export const resolveWorkspacePath = async (location: WorkspaceLocation, path: string): Promise<string> => {
  const executor = createWorkspaceExecutor(location)
  return executor.location.kind === 'ssh' ? resolveRemotePath(executor, path) : resolve(expandLocalHome(path))
}

/** Fails unless the path is a directory that can be written to. */
export async function workspaceDirectoryWritable(location: WorkspaceLocation, path: string): Promise<void> {
  const executor = createWorkspaceExecutor(location)
  if (executor.location.kind === 'local') return localDirectoryWritable(path)
  await executor.exec({ command: 'test', args: ['-d', path] })
  await executor.exec({ command: 'test', args: ['-w', path] })
}
