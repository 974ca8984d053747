import { createHash } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { taskWorktree } from './bindings.ts'
import { git } from './repositories.ts'

export type Repository = ReturnType<typeof taskWorktree>

const gitFolders = ({ checkout, worktree }: Repository) =>
  [checkout, worktree, ...readdirSync(worktree).map((name) => join(worktree, name))].filter((path) =>
    existsSync(join(path, '.git')),
  )

/** Returns the IDs of all Git objects (commits, folders and file contents) that can be reached from a branch, another
 * ref or HEAD. Objects that only a reflog contains do not count. */
const reachable = (repository: Repository) =>
  new Set(
    gitFolders(repository).flatMap((path) =>
      git(path, 'rev-list', '--objects', '--no-object-names', '--all', 'HEAD').split('\n'),
    ),
  )

/** Returns the content of every file in a folder, by path. Includes files that Git ignores. */
export function files(folder: string, below = ''): Map<string, string> {
  const found = new Map<string, string>()
  for (const name of readdirSync(join(folder, below))) {
    if (name === '.git') continue
    const path = below ? `${below}/${name}` : name
    if (lstatSync(join(folder, path)).isDirectory())
      for (const entry of files(folder, path)) found.set(...entry)
    else found.set(path, readFileSync(join(folder, path), 'utf8'))
  }
  return found
}

/** Returns the path and the object ID of every file in the index. */
const staged = ({ worktree }: Repository) =>
  Array.from(
    git(worktree, 'ls-files', '--stage').matchAll(/^100\d+ (\w+) \d\t(.+)$/gm),
    ([, id, name]) => [name!, id!] as const,
  )

const blobId = (content: string) =>
  createHash('sha1')
    .update(`blob ${Buffer.byteLength(content)}\0${content}`)
    .digest('hex')

/** Returns all content that a task's repository and worktree have now. `lostSince` compares with it. */
export const everything = (repository: Repository) => ({
  objects: reachable(repository),
  files: files(repository.worktree),
  index: staged(repository),
})

/** Returns what an operation has lost: contents of `before` that are now in no commit and not at their old path.
 * `listed` contains the paths that the operation was meant to delete. */
export function lostSince(
  before: ReturnType<typeof everything>,
  repository: Repository,
  listed: ReadonlySet<string> = new Set(),
): string[] {
  const now = everything(repository)
  const inIndex = new Set(now.index.map(([, id]) => id))
  return [
    ...[...before.objects].filter((id) => !now.objects.has(id)),
    ...[...before.files]
      .filter(([path, text]) => now.files.get(path) !== text && !now.objects.has(blobId(text)))
      .map(([path]) => path)
      .filter((path) => !listed.has(path)),
    ...before.index
      .filter(([path, id]) => !inIndex.has(id) && !now.objects.has(id) && !listed.has(path))
      .map(([path]) => `staged ${path}`),
  ]
}
