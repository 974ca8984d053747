import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { join, posix, relative, sep } from 'node:path'
import {
  compareWikiEntries,
  isVisibleWikiEntry,
  normalizeWikiRelativePath,
  wikiRulesPath,
  wikiTreeRoot,
} from '@quillmere/domain/wiki-paths'
import type { TaskWikiListing, WikiEntry, WikiFileResult } from '@quillmere/domain/wiki-records'
import type { TaskFilePreviewRequest, TaskWorkspaceRequest } from '@quillmere/domain/workspace-records'
import { isPathInside } from '../../shell/path-inside.ts'
import { requireTaskWorktreePath } from '../branch/task-worktree.ts'
import { createWorkspaceExecutor } from '../executor.ts'
import { failureText } from '../git/steps.ts'
import { type LocatedPath, workspacePathJoin } from '../location.ts'
import { checkWikiFileSize, checkWikiText, UnreadableWikiFileError, wikiFileCap } from './text.ts'

const maxWikiDepth = 6
const outside = 'Wiki file path is outside the task worktree.'

const wikiPath = ({ location, path: worktreePath }: LocatedPath, path = '') =>
  workspacePathJoin(location, worktreePath, wikiTreeRoot, path)

/** Lists the wiki files in a task's worktree. Throws if the task has no worktree. */
export async function listTaskWiki({ taskBinding }: TaskWorkspaceRequest): Promise<TaskWikiListing> {
  const worktree = await requireTaskWorktreePath(taskBinding)
  const rootPath = wikiPath(worktree)
  try {
    if (!(await createWorkspaceExecutor(worktree.location).isThere(rootPath)))
      throw new Error('Project wiki is not initialized for this task workspace.')
    const found = worktree.location.kind === 'ssh' ? await listRemote(worktree) : await listLocal(worktree)
    const entries = found.map(
      ([path, type]): WikiEntry => ({
        name: posix.basename(path),
        path,
        absolutePath: wikiPath(worktree, path),
        type,
        depth: path.split('/').length - 1,
      }),
    )
    return { ok: true, rootPath, entries: entries.filter(isVisibleWikiEntry).sort(compareWikiEntries) }
  } catch (error) {
    return { ok: false, rootPath, entries: [], error: failureText(error, 'Unable to list project wiki.') }
  }
}

type Found = [path: string, type: WikiEntry['type']]

async function listLocal(worktree: LocatedPath): Promise<Found[]> {
  const root = await insideWorktree(worktree, wikiPath(worktree))
  if (!(await stat(root)).isDirectory()) throw new Error('Project wiki path is not a directory.')
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => entry.name !== '.DS_Store' && (entry.isDirectory() || entry.isFile()))
    .map((entry): Found => {
      const path = relative(root, join(entry.parentPath, entry.name)).replaceAll(sep, '/')
      return [path, entry.isFile() ? 'file' : 'directory']
    })
    .filter(([path]) => path.split('/').length <= maxWikiDepth)
}

const remoteListWikiScript = `[ -d "$1" ] || exit 2
cd -- "$1"
find . -mindepth 1 -maxdepth ${maxWikiDepth} -type d -exec printf 'directory\\t%s\\n' {} +
find . -mindepth 1 -maxdepth ${maxWikiDepth} -type f -exec printf 'file\\t%s\\n' {} +`

async function listRemote(worktree: LocatedPath): Promise<Found[]> {
  const { stdout } = await createWorkspaceExecutor(worktree.location).exec({
    command: 'sh',
    args: ['-c', remoteListWikiScript, 'quillmere-list-wiki', wikiPath(worktree)],
    timeoutMs: 30_000,
  })
  const lines = stdout.split('\n').filter((line) => line.trim())
  return lines.map((line) => {
    const [type, path = ''] = line.split('\t')
    return [normalizeWikiRelativePath(path.replace(/^\.\//, '')), type === 'directory' ? 'directory' : 'file']
  })
}

/** Returns a path with all links resolved. Fails if the result is outside the worktree. */
async function insideWorktree({ path: worktreePath }: LocatedPath, path: string): Promise<string> {
  const [root, real] = await Promise.all([realpath(worktreePath), realpath(path)])
  if (!isPathInside(root, real)) throw new Error(outside)
  return real
}

export async function readTaskWikiFile(request: TaskFilePreviewRequest): Promise<WikiFileResult> {
  const worktree = await requireTaskWorktreePath(request.taskBinding)
  const filePath = normalizeWikiRelativePath(request.filePath)
  const absolutePath = wikiPath(worktree, filePath)
  const about = { filePath, absolutePath, encoding: 'utf8' as const }
  try {
    if (filePath === wikiRulesPath)
      throw new Error(
        'Wiki rules are built into Quillmere and cannot be read from or modified in the workspace.',
      )
    const cap = wikiFileCap(filePath, request.maxBytes)
    const checkSize = (size: number) => checkWikiFileSize(size, cap)
    const content =
      worktree.location.kind === 'ssh'
        ? await readRemote(worktree, absolutePath, checkSize)
        : await readLocal(worktree, absolutePath, checkSize)
    return { ok: true, ...about, content, sizeBytes: checkWikiText(content, cap) }
  } catch (error) {
    const { sizeBytes, binary } =
      error instanceof UnreadableWikiFileError ? error : { sizeBytes: 0, binary: false }
    const text = failureText(error, 'Unable to read wiki file.')
    return { ok: false, ...about, content: '', sizeBytes, binary, error: text }
  }
}

async function readLocal(
  worktree: LocatedPath,
  path: string,
  checkSize: (size: number) => void,
): Promise<string> {
  const real = await insideWorktree(worktree, path)
  const status = await stat(real)
  if (!status.isFile()) throw new Error('Wiki path is not a regular file.')
  checkSize(status.size)
  return readFile(real, 'utf8')
}

// Shell script that prints the size of a file on an SSH host. `pwd -P` resolves all links in the path, because files
// outside the worktree must not be read.
const remoteSizeScript = `[ -e "$2" ] || { echo missing; exit 0; }
root=$(cd -- "$1" && pwd -P)
folder=$(cd -- "$(dirname -- "$2")" && pwd -P)
case $folder/ in "$root"/*) ;; *) echo outside; exit 0 ;; esac
if [ -h "$2" ] || [ ! -f "$2" ]; then echo special; exit 0; fi
wc -c < "$2"`

async function readRemote(
  worktree: LocatedPath,
  path: string,
  checkSize: (size: number) => void,
): Promise<string> {
  const executor = createWorkspaceExecutor(worktree.location)
  const { stdout } = await executor.exec({
    command: 'sh',
    args: ['-c', remoteSizeScript, 'quillmere-wiki-size', worktree.path, path],
    timeoutMs: 30_000,
  })
  const answer = stdout.trim()
  if (answer === 'missing') throw new Error('Wiki file does not exist.')
  if (answer === 'outside') throw new Error(outside)
  if (answer === 'special') throw new Error('Wiki path is not a regular file.')
  checkSize(Number(answer))
  return executor.readTextFile(path)
}
