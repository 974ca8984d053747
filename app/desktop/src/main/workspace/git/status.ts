import type { GitChangedFile, GitFileStatus } from '@quillmere/domain/workspace-records'

export interface StatusEntry {
  /** What happened in the index and in the worktree, a letter each; "." for nothing. Untracked files have "??". */
  code: string
  path: string
  /** The old name of a file that was moved. */
  from?: string
  /** Of a submodule: whether it holds another commit ("C"), changed files ("M") and new ones ("U"), as "SC.U". */
  submodule?: string
}

export interface WorktreeStatus {
  /** The commit that is checked out; empty before the first one. */
  head: string
  /** Empty on a detached HEAD. */
  branch: string
  entries: StatusEntry[]
  /** Files that hold what Git has of them and still count as changed there. See `committable`. */
  unchanged: string[]
  /** New files that Git cannot add: Windows takes them for devices, or lets another program have them alone. */
  unaddable: string[]
  /** Conflicted files without conflict markers. They stay conflicted until they are staged. */
  unmarked?: string[]
}

/** How many lines have changed, by path. */
export type LineCounts = ReadonlyMap<string, LineCount>
interface LineCount {
  additions: number
  deletions: number
  /** A file of Git LFS that was written anew. Whether its content has changed, only the filter could tell. */
  isUncompared?: true
}

/** To compare a file of Git LFS, its filter stores a whole copy for good. Without it Git compares the file itself with what
 * it has in its place, and they always differ. */
export const withoutLfs = ['process=', 'clean=', 'required=false'].flatMap((set) => [
  '-c',
  `filter.lfs.${set}`,
])

/** Their answers are joined by path, so both have to see renames alike. */
export const statusArgs = [
  ...withoutLfs,
  'status',
  '--porcelain=v2',
  '-z',
  '--branch',
  '--no-ahead-behind',
  '--untracked-files=all',
  '--find-renames',
]
export const numstatArgs = [...withoutLfs, 'diff', '--numstat', '-z', '--find-renames', 'HEAD', '--']
/** Lists every file of Git LFS, without a look at any. */
export const lfsFilesArgs = ['ls-files', '--full-name', '-z', '--', ':(attr:filter=lfs)']
/** Goes by times and sizes, and asks the filter only about what was written in the second in which Git looked last. */
export const changedLfsArgs = ['diff-files', '--name-only', '-z', '--', ':(attr:filter=lfs)']

/** How many fields stand before the path, by the kind of line. */
const fieldsBeforePath: Record<string, number> = { '1': 8, '2': 9, u: 10, '?': 1 }

/** Reads what `statusArgs` make Git print. */
export function parseStatus(output: string): WorktreeStatus {
  const status: WorktreeStatus = { head: '', branch: '', entries: [], unchanged: [], unaddable: [] }
  const records = output.split('\0')
  for (let index = 0; index < records.length; index++) {
    const record = records[index]!
    const kind = record[0] ?? ''
    const fields = fieldsBeforePath[kind]
    if (fields) {
      const code = kind === '?' ? '??' : record.slice(2, 4)
      const submodule = kind !== '?' && record[5] === 'S' ? record.slice(5, 9) : undefined
      // The old name of a rename is a record of its own.
      const from = kind === '2' ? records[++index] : undefined
      status.entries.push({
        code,
        path: afterFields(record, fields),
        ...(from && { from }),
        ...(submodule && { submodule }),
      })
    } else if (record.startsWith('# branch.oid ')) status.head = unless('(initial)', record.slice(13))
    else if (record.startsWith('# branch.head ')) status.branch = unless('(detached)', record.slice(14))
  }
  return status
}

/** Whether files have changed inside a submodule and nothing that a commit around it could hold. */
export const isInsideSubmodule = ({ code, submodule }: StatusEntry): boolean =>
  code === '.M' && submodule !== undefined && submodule[1] !== 'C'

const unless = (nothing: string, value: string) => (value === nothing ? '' : value)

function afterFields(record: string, count: number): string {
  let start = 0
  for (let field = 0; field < count; field++) start = record.indexOf(' ', start) + 1
  return record.slice(start)
}

/** Leaves out what no commit could take. `git status` goes by the size of a file, which other line ends change. `git diff`
 * reads it, and lists every file that differs, with no lines where only its mode does. */
export function committable(
  status: WorktreeStatus,
  counted: LineCounts | undefined,
  isUnaddable: (path: string) => boolean,
): WorktreeStatus {
  const unchanged = status.entries.filter(
    ({ code, path, submodule }) => code === '.M' && !submodule && counted?.has(path) === false,
  )
  const unaddable = status.entries.filter(({ code, path }) => code === '??' && isUnaddable(path))
  const others = new Set([...unchanged, ...unaddable])
  return {
    ...status,
    entries: status.entries.filter((entry) => !others.has(entry)),
    unchanged: unchanged.map(({ path }) => path),
    unaddable: unaddable.map(({ path }) => path),
  }
}

/** Reads `diff --numstat -z`; a rename counts for its new path. */
export function parseNumstat(output: string): LineCounts {
  const counts = new Map<string, { additions: number; deletions: number }>()
  const records = output.split('\0')
  for (let index = 0; index < records.length; index++) {
    const [additions, deletions, ...name] = records[index]!.split('\t')
    if (name.length === 0) continue
    let path = name.join('\t')
    if (!path) {
      path = records[index + 2] ?? ''
      index += 2
    }
    if (path) counts.set(path, { additions: parseGitCount(additions), deletions: parseGitCount(deletions) })
  }
  return counts
}

/** Reads what `--raw -z` makes Git print. `from` is the old path of a moved file. */
export const parseRawDiff = (output: string): { path: string; from?: string; code: string }[] =>
  Array.from(
    output.matchAll(/:\d+ \d+ \w+ \w+ (?:([A-Z])|R\d+\0([^\0]+))\0([^\0]+)/g),
    ([, code = 'R', from, path]) => ({ path: path!, from, code }),
  )

/** Says of files of Git LFS only whether they have changed. Without the filter others may seem to. */
export function withLfs(counts: LineCounts, seeming: string[], changed: string): LineCounts {
  const all = new Map(counts)
  for (const path of seeming) all.delete(path)
  for (const path of changed.split('\0'))
    if (path) all.set(path, { additions: 0, deletions: 0, isUncompared: true })
  return all
}

/** "-" stands for a binary file. */
export const parseGitCount = (text: string | undefined): number => Number.parseInt(text ?? '', 10) || 0

const conflictCodes = new Set(['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU'])
const isConflictStatus = (code: string): boolean => conflictCodes.has(code)

export function toChangedFileStatus(code: string): GitFileStatus {
  if (code.includes('R')) return 'renamed'
  if (code.includes('D')) return 'deleted'
  return code.includes('A') || code === '??' ? 'added' : 'modified'
}

/** The order of paths wherever the user sees them. */
export const comparePaths = new Intl.Collator().compare

export const conflictedPaths = ({ entries }: Pick<WorktreeStatus, 'entries'>): string[] =>
  entries
    .filter(({ code }) => isConflictStatus(code))
    .map(({ path }) => path)
    .sort(comparePaths)

/** Every path with uncommitted changes, once. */
export const changedPaths = ({ entries }: WorktreeStatus, counted: LineCounts): string[] =>
  [...new Set([...entries.map(({ path }) => path), ...counted.keys()])].sort(comparePaths)

export function changedFiles(
  paths: string[],
  { entries }: WorktreeStatus,
  counted: LineCounts,
  newFileLines: Map<string, number>,
): GitChangedFile[] {
  const status = new Map(entries.map(({ code, path }) => [path, toChangedFileStatus(code)]))
  const inside = new Set(entries.filter(isInsideSubmodule).map(({ path }) => path))
  return paths.map((path) => ({
    path,
    status: status.get(path) ?? 'modified',
    additions: counted.get(path)?.additions ?? newFileLines.get(path) ?? 0,
    deletions: counted.get(path)?.deletions ?? 0,
    ...(inside.has(path) && { isInsideSubmodule: true as const }),
    ...(counted.get(path)?.isUncompared && { isUncompared: true as const }),
  }))
}
