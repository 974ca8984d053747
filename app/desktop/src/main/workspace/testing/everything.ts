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

/** Returns the ids of all objects that can be reached from the refs and heads of the repositories: commits with their
 * messages, and files. Reflogs are ignored. */
const reachable = (repository: Repository) =>
  new Set(
    gitFolders(repository).flatMap((path) =>
      git(path, 'rev-list', '--objects', '--no-object-names', '--all', 'HEAD').split('\n'),
    ),
  )

/** Returns every file in the worktree with its content, including ignored files. */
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

/** Returns the ids of the contents in the index, by path. */
const staged = ({ worktree }: Repository) =>
  Array.from(
    git(worktree, 'ls-files', '--stage').matchAll(/^100\d+ (\w+) \d\t(.+)$/gm),
    ([, id, name]) => [name!, id!] as const,
  )

const blobId = (content: string) =>
  createHash('sha1')
    .update(`blob ${Buffer.byteLength(content)}\0${content}`)
    .digest('hex')

/** Returns everything that a task's repository and worktree contain now. */
export const everything = (repository: Repository) => ({
  objects: reachable(repository),
  files: files(repository.worktree),
  index: staged(repository),
})

/** Returns what has been lost since `before`: contents that are neither in a commit nor at their old path. Paths in
 * `listed` were meant to be deleted. */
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
