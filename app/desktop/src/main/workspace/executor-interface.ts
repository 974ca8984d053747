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
  /** A file is skipped if it exists, or if any of the paths in `unless` exists. */
  files: { path: string; contents: string; unless?: string[] }[]
}

/** Runs commands and accesses files on this machine or on an SSH host. Each call to a host costs one round trip of up
 * to a quarter of a second. Concurrent calls share it, so run calls in parallel unless one needs the result of
 * another. */
export interface WorkspaceExecutor {
  location: WorkspaceLocation
  exec(options: ExecOptions): Promise<CommandOutput>
  /** Rejects if the path could not be checked. */
  isThere(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  /** Rejects for a symbolic link: somebody else may have pointed it at a device that can be read forever. */
  readTextFile(path: string): Promise<string>
  /** Creates the file or replaces its contents. */
  writeTextFile(path: string, contents: string): Promise<void>
  /** Creates the missing folders and files below `root` and returns the paths that were created. Creates nothing below
   * a symbolic link. Paths are relative to `root`, with "/" as the separator. */
  createMissing(root: string, missing: MissingFiles): Promise<string[]>
  /** Appends a line unless the file already contains it. */
  addLine(path: string, line: string): Promise<void>
  listDirectories(path: string): Promise<DirectoryEntry[]>
  /** Renames a file or folder. Rejects if the new path exists. */
  move(from: string, to: string): Promise<void>
  /** Renames a folder. Rejects if the new path exists and is not an empty folder. */
  moveOverEmpty(from: string, to: string): Promise<void>
  /** Deletes a file, or a folder with all its contents. */
  remove(path: string): Promise<void>
}

export const sortedDirectories = (entries: DirectoryEntry[]) =>
  entries.sort((left, right) => left.name.localeCompare(right.name)).slice(0, MAX_LISTED_DIRECTORIES)
