import type { DirectoryEntry, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import type { CommandOutput, FollowOptions } from './process.ts'

const MAX_LISTED_DIRECTORIES = 200

interface ExecOptions extends FollowOptions {
  cwd?: string
  command: string
  args?: readonly string[]
}

interface MissingFiles {
  folders?: string[]
  /** A file is left out when it is there, or when one of `unless` is. */
  files: { path: string; contents: string; unless?: string[] }[]
}

/** Runs commands and touches files in one place, on this machine or on an SSH host. Each call to a host costs one way
 * there and back, up to a quarter of a second. Calls that are made side by side share it: ask together whatever does not
 * depend on another answer. */
export interface WorkspaceExecutor {
  location: WorkspaceLocation
  exec(options: ExecOptions): Promise<CommandOutput>
  /** Fails when nobody can tell. */
  isThere(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  /** Fails for a link, which others may have laid to a device that never ends. */
  readTextFile(path: string): Promise<string>
  /** Replaces the file. */
  writeTextFile(path: string, contents: string): Promise<void>
  /** Makes folders and files below `root` where nothing is, and answers those it made. Makes nothing below a
   * symbolic link. Paths are relative to `root`, with "/" between their parts. */
  createMissing(root: string, missing: MissingFiles): Promise<string[]>
  /** Adds a line at the end of a file that has it nowhere. */
  addLine(path: string, line: string): Promise<void>
  listDirectories(path: string): Promise<DirectoryEntry[]>
  /** Gives a file or folder another path, at which nothing may be. */
  move(from: string, to: string): Promise<void>
  /** Gives a folder another path, at which nothing but an empty folder may be. */
  moveOverEmpty(from: string, to: string): Promise<void>
  /** Removes a file or a folder with everything in it. */
  remove(path: string): Promise<void>
}

export const sortedDirectories = (entries: DirectoryEntry[]) =>
  entries.sort((left, right) => left.name.localeCompare(right.name)).slice(0, MAX_LISTED_DIRECTORIES)
