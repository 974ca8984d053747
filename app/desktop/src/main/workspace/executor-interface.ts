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
  /** A file is not created if it exists, or if one of the paths in `unless` exists. */
  files: { path: string; contents: string; unless?: string[] }[]
}

/** Runs commands and accesses files on this machine or on an SSH host. On a host, each call takes up to a quarter of
 * a second. Concurrent calls do not wait for each other, so make calls in parallel unless one needs the result of
 * another. */
export interface WorkspaceExecutor {
  location: WorkspaceLocation
  exec(options: ExecOptions): Promise<CommandOutput>
  /** True if a file or folder exists. Rejects if that cannot be determined. */
  isThere(path: string): Promise<boolean>
  mkdir(path: string): Promise<void>
  /** Returns the content of a text file. Rejects for a symbolic link: somebody else may have created it, and it may
   * lead to a device that can be read for ever. */
  readTextFile(path: string): Promise<string>
  /** Creates a file, or replaces its content. */
  writeTextFile(path: string, contents: string): Promise<void>
  /** Creates those of the given folders and files that do not exist. Returns the paths that were created. All paths are
   * relative to `root` and use "/" as separator. Nothing is created inside a symbolic link, since that may lead out of
   * `root`. */
  createMissing(root: string, missing: MissingFiles): Promise<string[]>
  /** Appends a line to a file, unless the file already contains it. */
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
