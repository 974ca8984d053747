import { join } from 'node:path'
import { openElsewhere } from '@quillmere/domain/git-failure'
import { isOpenElsewhere } from '../../shell/write-file.ts'
import { gitQuery } from '../git/run.ts'
import type { LocatedPath } from '../location.ts'

/** Fails if another program has one of the files open. On Windows, Git would notice that only after it has changed
 * other files. */
export async function assertNoOpenFiles(
  { location, path }: LocatedPath,
  files: string[],
  action?: string,
): Promise<void> {
  if (location.kind === 'ssh') return
  const held = await Promise.all(files.map((file) => isOpenElsewhere(join(path, file))))
  const file = files.find((_, index) => held[index])
  if (file) throw new Error(openElsewhere(file, action))
}

/** Like `assertNoOpenFiles`, for the files that differ in another commit. Git reports success for a checkout even if it
 * could not replace a file. The old content then looks like a change. */
export async function assertNoOpenFilesFrom(worktree: LocatedPath, commit: string): Promise<void> {
  const { stdout } = await gitQuery(worktree, [
    'diff',
    '--name-only',
    '--no-renames',
    '-z',
    'HEAD',
    commit,
    '--',
  ])
  await assertNoOpenFiles(worktree, stdout.split('\0').filter(Boolean))
}
