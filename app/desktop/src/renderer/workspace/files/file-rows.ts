import type { WorkspaceFileEntry } from '@quillmere/domain/workspace-records'

/** State of a directory in the file tree. */
export interface FileDirectoryState {
  /** Entries that have been loaded so far. */
  entries: readonly WorkspaceFileEntry[]
  loaded: boolean
  loading: boolean
  /** Total number of entries to load, including those in `entries`. */
  wanted?: number
  error?: string
  /** Position of the next page. `undefined` after the last one. */
  nextCursor?: number
  totalEntries?: number
}

/** By path. The path of the worktree itself is empty. */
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

/** Returns the visible rows of the tree, from top to bottom. */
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

/** Says how many entries of the worktree's top folder are loaded. */
export function rootSummary(root: FileDirectoryState | undefined): string {
  if (!root?.loaded) return root?.loading ? 'Loading' : 'Ready'
  const total = root.totalEntries ?? root.entries.length
  return root.entries.length < total ? `${root.entries.length}/${total} items` : `${total} items`
}
