import { lstatSync, readFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { LocatedPath } from '../location.ts'
import { shellQuoteForRemoteCommand } from '../shell-quote.ts'
import { askHost } from './query.ts'
import type { StatusEntry } from './status.ts'

/** Maximum size of an untracked file for which lines are counted and a diff is shown. */
export const maxUntrackedDiffBytes = 500_000

/** Maximum number of untracked files that are opened to see whether they are locked. A folder of dependencies that is
 * not ignored has tens of thousands, and none of them is locked. */
const MAX_OPENED = 1000

/** Returns the untracked files that another program has locked on Windows, so that Git cannot read them. Word, for
 * example, keeps such files beside its documents. */
export async function findLocked(
  { location, path: worktree }: LocatedPath,
  entries: StatusEntry[] = [],
): Promise<ReadonlySet<string>> {
  if (process.platform !== 'win32' || location.kind === 'ssh') return new Set()
  const paths = entries.flatMap(({ code, path }) => (code === '??' && !path.endsWith('/') ? [path] : []))
  const failed = await Promise.all(
    paths.slice(0, MAX_OPENED).map((path) =>
      open(join(worktree, path)).then(
        async (file) => {
          await file.close()
          return []
        },
        () => [path],
      ),
    ),
  )
  return new Set(failed.flat())
}

/** Maximum time for which the main process reads files without handling other events. */
const SLICE_MS = 8

/** Returns the number of lines of untracked files, by path. Binary files and large ones are left out. */
export const countNewLines = (worktree: LocatedPath, paths: string[]): Promise<Map<string, number>> => {
  const { location, path: worktreePath } = worktree
  if (paths.length === 0) return Promise.resolve(new Map())
  return location.kind === 'ssh' ? countOnHost(location.target, worktreePath) : countHere(worktreePath, paths)
}

/** Counts the lines of files on this machine. Reads the files synchronously, but lets the main process handle other
 * events every few milliseconds. For 30,000 files of a dependency folder that is not ignored, this takes 0.3 s.
 * Asynchronous reads take 2.4 s. */
async function countHere(worktreePath: string, paths: string[]): Promise<Map<string, number>> {
  const counts = new Map<string, number>()
  let sliceEnd = performance.now() + SLICE_MS
  for (const path of paths) {
    const lines = linesOf(join(worktreePath, path))
    if (lines !== undefined) counts.set(path, lines)
    if (performance.now() < sliceEnd) continue
    await nextTurn()
    sliceEnd = performance.now() + SLICE_MS
  }
  return counts
}

function linesOf(file: string): number | undefined {
  try {
    const entry = lstatSync(file)
    // Git stores a symbolic link as a file with one line: the path of its target.
    if (entry.isSymbolicLink()) return 1
    if (!entry.isFile() || entry.size > maxUntrackedDiffBytes) return undefined
    const bytes = readFileSync(file)
    return bytes.includes(0) ? undefined : lineCount(bytes)
  } catch {
    // The file was deleted since it was listed, or the user has no right to read it.
    return undefined
  }
}

function lineCount(bytes: Buffer): number {
  let lines = 0
  for (let end = bytes.indexOf(10); end >= 0; end = bytes.indexOf(10, end + 1)) lines++
  return bytes.length > 0 && bytes.at(-1) !== 10 ? lines + 1 : lines
}

/** Counts the lines of all untracked files on an SSH host with a single command. `grep -I` counts no lines in binary
 * files. */
async function countOnHost(target: string, worktreePath: string): Promise<Map<string, number>> {
  const script = `cd ${shellQuoteForRemoteCommand(worktreePath)} || exit
git ls-files --others --exclude-standard -z |
xargs -0 sh -c 'for path; do printf "./%s\\0" "$path"; done' sh |
LC_ALL=C xargs -0 sh -c '[ $# = 0 ] && exit
find "$@" -prune -type l -exec printf "%s:1\\n" {} +
find "$@" -prune -type f -size -${maxUntrackedDiffBytes + 1}c -exec grep -Ic "" /dev/null {} +' sh || true`
  const [output = ''] = await askHost(target, [script])
  const lines = output.matchAll(/^\.\/(.*):(\d+)$/gm)
  return new Map(Array.from(lines, ([, path, count]) => [path!, Number(count)]))
}
