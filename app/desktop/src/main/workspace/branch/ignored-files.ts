import { formatPathList } from '@quillmere/domain/text'
import { gitQuery } from '../git/run.ts'
import type { LocatedPath } from '../location.ts'

/** Git commands that list the files which a checkout of `target` would add, and the ignored files of the worktree. A
 * folder in which everything is ignored is one entry. */
export const ignoredFilesArgs = (target: string) => [
  ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z', 'HEAD', target, '--'],
  ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'],
]

const names = (output: string | undefined) => output?.split('\0').filter(Boolean) ?? []

/** Fails if the target commit contains a file that is ignored in the worktree, such as `.env`: Git would overwrite the
 * worktree's file without a warning. The last parameter is the output of `ignoredFilesArgs`. */
export async function assertNoIgnoredFileLost(
  worktree: LocatedPath,
  target: string,
  actionLabel: string,
  [added, ignored]: (string | undefined)[],
): Promise<void> {
  const addedFiles = names(added)
  const ignoredFiles = new Set<string>()
  const folders: string[] = []
  for (const name of names(ignored))
    if (!name.endsWith('/')) ignoredFiles.add(name)
    else if (addedFiles.some((file) => file.startsWith(name) || `${file}/` === name)) folders.push(name)
  if (folders.length > 0) {
    const inside = ['--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...folders]
    for (const name of names((await gitQuery(worktree, inside)).stdout)) ignoredFiles.add(name)
  }

  const parentFolders = new Set([...ignoredFiles].flatMap(parentFoldersOf))
  const overwritten = addedFiles.filter(
    (file) =>
      ignoredFiles.has(file) ||
      parentFolders.has(file) ||
      parentFoldersOf(file).some((folder) => ignoredFiles.has(folder)),
  )
  if (overwritten.length > 0)
    throw new Error(
      `${target} tracks files that are ignored here and would be overwritten: ${formatPathList(overwritten)}. Move them out of the worktree before ${actionLabel}.`,
    )
}

function parentFoldersOf(file: string): string[] {
  const parts = file.split('/')
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('/'))
}
