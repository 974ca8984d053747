import type { WorkspaceFileEntry } from '@quillmere/domain/workspace-records'

export interface FileDirectoryState {
  /** The files and folders in this directory that have been loaded so far. */
  entries: readonly WorkspaceFileEntry[]
  loaded: boolean
  loading: boolean
  /** How many entries should be loaded in total, including those that are loaded already. */
  wanted?: number
  error?: string
  /** Position at which the next page of entries begins. `undefined` if all entries are loaded. */
  nextCursor?: number
  totalEntries?: number
}

/**
 * State of each directory in the tree, by its path in the worktree. The path of the worktree's top directory is empty.
 */
export type FileDirectories = ReadonlyMap<string, FileDirectoryState>

interface FileStatusRow {
  kind: 'status'
  directoryPath: string
  depth: number
  label: string
  action?: 'load-more' | 'retry'
  tone?: 'error'
}

export type FileTreeRow = { kind: 'entry'; entry: WorkspaceFileEntry; depth: number } | FileStatusRow

/**
 * Returns the rows of the file tree that are visible, from top to bottom. The content of closed directories is left
 * out.
 */
export const buildVisibleFileRows = (
  directories: FileDirectories,
  expanded: ReadonlySet<string>,
): FileTreeRow[] => rowsOf('', 0, directories, expanded)

function rowsOf(
  path: string,
  depth: number,
  directories: FileDirectories,
  expanded: ReadonlySet<string>,
): FileTreeRow[] {
  const state = directories.get(path)
  const status = (label: string, more?: Pick<FileStatusRow, 'action' | 'tone'>): FileTreeRow => ({
    kind: 'status',
    directoryPath: path,
    depth,
    label,
    ...more,
  })
  const failure = state?.error ? [status(state.error, { action: 'retry', tone: 'error' })] : []
  if (!state?.entries.length) {
    if (failure.length) return failure
    if (!state?.loaded) return [status(path ? 'Loading...' : 'Loading files...')]
    return [status('Empty directory')]
  }
  const entries = state.entries.flatMap((entry): FileTreeRow[] => {
    const row: FileTreeRow = { kind: 'entry', entry, depth }
    const isOpen = entry.type === 'directory' && expanded.has(entry.path)
    return isOpen ? [row, ...rowsOf(entry.path, depth + 1, directories, expanded)] : [row]
  })
  const more = `Load more (${state.entries.length}/${state.totalEntries ?? state.entries.length})`
  const hasMore = state.nextCursor !== undefined && !state.error
  return [...entries, ...failure, ...(hasMore ? [status(more, { action: 'load-more' })] : [])]
}

/** Returns the text that says how many entries of the worktree's top directory are loaded. */
export function rootSummary(root: FileDirectoryState | undefined): string {
  if (!root?.loaded) return root?.loading ? 'Loading' : 'Ready'
  const total = root.totalEntries ?? root.entries.length
  return root.entries.length < total ? `${root.entries.length}/${total} items` : `${total} items`
}
