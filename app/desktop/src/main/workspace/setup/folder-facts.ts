import { readdir, readFile, realpath } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import type { PreparedWorkspace } from '../git/run.ts'
import { dirnameForLocation, normalizeResolvedWorkspacePath, samePath } from '../location.ts'
import { runSshScript } from '../ssh.ts'

/** What Git keeps of a worktree inside its repository: the index, HEAD, paused operations, submodules. */
export interface WorktreeRecord {
  /** The record's own folder. */
  gitDir: string
  /** The worktree's folder. */
  path: string
  /** The reason, or an empty text. */
  locked?: string
  /** Whether the folder there leads back to this record. */
  inUse: boolean
}

/** All that decides what happens to a task's folder. */
export interface FolderFacts {
  /** Where the folder really lies: `.worktrees` may be a link. */
  path: string
  /** A repository is a clone of its own, which has nothing to do with this one. */
  content: 'nothing' | 'empty' | 'files' | 'repository'
  /** The record that belongs to the folder, whether or not the folder knows of it. */
  record?: WorktreeRecord
  /** Git marks a worktree so until it has all its files. */
  isHalfMade: boolean
  /** Whether there is a `.git`, wherever it leads. */
  hasLink: boolean
  /** Whether the folder and its record lead to each other. */
  isLinked: boolean
  /** The records of other worktrees. */
  others: WorktreeRecord[]
}

/** Reads the facts from the files of Git, since `git worktree list` tells half of them and old versions less. */
export async function readFolderFacts(
  { location, gitStorePath, worktreesRoot }: PreparedWorkspace,
  segment: string,
): Promise<FolderFacts> {
  const [path = '', content = '', link = '', ...fields] =
    location.kind === 'ssh'
      ? await readOnHost(location.target, [gitStorePath, worktreesRoot, segment])
      : await readHere(gitStorePath, worktreesRoot, segment)

  const leadsTo = (folder: string, text: string) => {
    const [, target] = /^gitdir: (.+)/.exec(text) ?? []
    return target ? normalizeResolvedWorkspacePath(location, folder, target) : ''
  }
  const records: WorktreeRecord[] = []
  for (let at = 0; at + 3 < fields.length; at += 4) {
    const [gitDir = '', treePath = '', lock = '', back = ''] = fields.slice(at)
    const locked = lock ? { locked: lock.slice(1).trim() } : {}
    records.push({
      gitDir,
      path: treePath,
      inUse: samePath(location, leadsTo(treePath, back), gitDir),
      ...locked,
    })
  }
  const record =
    records.find((record) => samePath(location, record.path, path)) ??
    // Of a checkout that was moved or copied: the record still names the old place.
    records.find((record) => !record.inUse && isTaskFolder(location, record.path, segment))
  return {
    path,
    content: link === '/' ? 'repository' : (content as FolderFacts['content']),
    record,
    isHalfMade: record?.locked === 'initializing',
    hasLink: link !== '',
    isLinked: record?.inUse === true && samePath(location, record.path, path),
    others: records.filter((other) => other !== record),
  }
}

const isTaskFolder = (location: WorkspaceLocation, path: string, segment: string) =>
  basename(path) === segment && basename(dirnameForLocation(location, path)) === '.worktrees'

/** The folder, what is in it, its `.git` ("/" for a folder), and four fields for each record: its folder, the
 * worktree's, the lock behind a blank, and the `.git` there. */
async function readHere(gitStorePath: string, worktreesRoot: string, segment: string): Promise<string[]> {
  const real = (path: string) => realpath(path).catch(() => path)
  const text = (path: string) => readFile(path, 'utf8').catch(isMissing('', { EISDIR: '/' }))
  const folder = await real(join(await real(worktreesRoot), segment))
  const records = join(await real(gitStorePath), 'worktrees')
  const names = await readdir(records).catch(isMissing([]))
  const fields = await Promise.all(
    names.map(async (name) => {
      const gitDir = join(records, name)
      const treePath = (await text(join(gitDir, 'gitdir'))).trim()
      if (!treePath) return []
      const worktree = await real(
        join(normalizeResolvedWorkspacePath({ kind: 'local' }, gitDir, treePath), '..'),
      )
      const locked = join(gitDir, 'locked')
      const lock = await readFile(locked, 'utf8').then((reason) => ` ${reason}`, isMissing(''))
      // One on a disk that does not answer is nobody's to take.
      const back = await text(join(worktree, '.git')).catch(() => `gitdir: ${gitDir}`)
      return [gitDir, worktree, lock, back]
    }),
  )
  return [folder, await contentOf(folder), await text(join(folder, '.git')), ...fields.flat()]
}

const contentOf = (folder: string) =>
  readdir(folder).then(
    (names) => (names.length > 0 ? 'files' : 'empty'),
    isMissing('nothing', { ENOTDIR: 'files' }),
  )

/** What counts where there is nothing. Fails when nobody can tell: a record that cannot be read is there all the same. */
const isMissing =
  <T>(nothing: T, others: Record<string, T> = {}) =>
  (error: NodeJS.ErrnoException): T => {
    const known: Record<string, T> = { ENOENT: nothing, ENOTDIR: nothing, ...others }
    if (error.code && error.code in known) return known[error.code]!
    throw error
  }

const readOnHost = async (target: string, args: string[]) =>
  (await runSshScript(target, factsScript, args, { timeoutMs: 30_000 })).stdout.split('\0')

const factsScript = `real() { (CDPATH= cd -P -- "$1" 2>/dev/null && pwd -P) || printf '%s\\n' "$1"; }
text() {
  if [ -d "$1" ]; then printf /; elif [ -f "$1" ]; then cat -- "$1" || exit; fi
  printf '\\000'
}
folder=$(real "$(real "$2")/$3")
content=files
if [ ! -e "$folder" ]; then content=nothing
elif [ -d "$folder" ] && [ -z "$(ls -A -- "$folder")" ]; then content=empty; fi
printf '%s\\000' "$folder" "$content"
text "$folder/.git"
for record in "$(real "$1")"/worktrees/*; do
  [ -s "$record/gitdir" ] || continue
  place=$(cat -- "$record/gitdir") || exit
  case $place in /*) ;; *) place=$record/$place ;; esac
  place=$(real "\${place%/*}")
  printf '%s\\000' "$record" "$place"
  if [ -e "$record/locked" ]; then printf ' '; fi
  text "$record/locked"
  text "$place/.git"
done`
