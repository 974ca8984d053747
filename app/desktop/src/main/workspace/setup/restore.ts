import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { gitChangeAt } from '../git/locks.ts'
import { gitAt } from '../git/run.ts'
import { stoppable } from '../git/steps.ts'
import { type LocatedPath, pathForGit, workspacePathJoin } from '../location.ts'
import { isUnreachable } from '../ssh.ts'
import type { WorktreeRecord } from './folder-facts.ts'

/** True if Git can still read its record of a worktree. */
export async function isReadable(location: WorkspaceLocation, { gitDir }: WorktreeRecord): Promise<boolean> {
  // A missing index would count as one in which every file is deleted.
  if (!(await createWorkspaceExecutor(location).isThere(workspacePathJoin(location, gitDir, 'index'))))
    return false
  return gitAt({ location, path: gitDir }, [
    '--git-dir',
    gitDir,
    'diff-index',
    '--cached',
    '--quiet',
    'HEAD',
    '--',
  ]).then(
    () => true,
    (error) => {
      if (isUnreachable(error)) throw error
      // Exit code 1 means that something is staged.
      return error.code === 1
    },
  )
}

/** Makes a folder and its record point to each other, as Git does for a new worktree. */
export async function linkFolder(worktree: LocatedPath, { gitDir }: WorktreeRecord): Promise<void> {
  const { location, path: folder } = worktree
  const { writeTextFile } = createWorkspaceExecutor(location)
  const link = workspacePathJoin(location, folder, '.git')
  await writeTextFile(link, `gitdir: ${pathForGit(location, gitDir)}\n`)
  await writeTextFile(workspacePathJoin(location, gitDir, 'gitdir'), `${pathForGit(location, link)}\n`)
}

/** Writes the missing files of a worktree, and leaves all others. If the user has deleted a worktree only in part, or
 * another program writes new files there, the next commit would delete the missing files on the task branch. */
export async function fillFolder(worktree: LocatedPath, { gitDir }: WorktreeRecord): Promise<void> {
  const { path: folder } = worktree
  const git = (...args: string[]) =>
    gitChangeAt(worktree, ['--git-dir', gitDir, '--work-tree', folder, ...args], stoppable())
  // The command also fails for each existing file that has changes.
  const failure = await git('checkout-index', '--all', '--index', '--quiet').catch((error) => error)
  if ((await git('ls-files', '--deleted')).stdout) throw failure
}

/** Restores the deleted folder of a worktree, with all committed and staged files, on the same branch or commit. The
 * record gets a new name, because the user may have moved the folder: two folders with one record would undo each
 * other's commits. */
export async function restoreFolder(worktree: LocatedPath, found: WorktreeRecord): Promise<void> {
  const { location, path: folder } = worktree
  const executor = createWorkspaceExecutor(location)
  const gitDir = `${found.gitDir.replace(/-restored-\d+$/, '')}-restored-${Date.now()}`
  await executor.move(found.gitDir, gitDir)
  const record = { ...found, gitDir }
  // Write to a temporary folder first: an interrupted restore must not look like a worktree with deleted files.
  const temporary = `${folder}.restoring-${Date.now()}`
  try {
    await writeStagedFiles({ location, path: temporary }, record.gitDir)
    await executor.moveOverEmpty(temporary, folder)
  } catch (error) {
    await executor.remove(temporary).catch(() => {})
    throw error
  }
  await linkFolder(worktree, record)
}

async function writeStagedFiles(worktree: LocatedPath, gitDir: string): Promise<void> {
  const { location, path: folder } = worktree
  const executor = createWorkspaceExecutor(location)
  const join = (...parts: string[]) => workspacePathJoin(location, ...parts)
  const git = async (...args: string[]) =>
    (await gitChangeAt(worktree, ['--git-dir', gitDir, '--work-tree', folder, ...args], stoppable())).stdout
  await executor.mkdir(folder)
  await executor.writeTextFile(join(folder, '.git'), `gitdir: ${pathForGit(location, gitDir)}\n`)
  await git('checkout-index', '--all', '--force', '--index', '--quiet')

  const conflicts = new Set(fields(await git('diff', '--name-only', '--diff-filter=U', '-z')))
  for (const path of conflicts)
    await git('checkout', '--merge', '--', path)
      .catch(() => git('checkout', '--ours', '--', path))
      .catch(() => git('checkout', '--theirs', '--', path))

  // The record also contains the commits of submodules.
  const question = ['config', '--blob', ':.gitmodules', '--null', '--get-regexp', '[.]path$']
  for (const setting of fields(await git(...question).catch(() => ''))) {
    const [, name = '', path = ''] = /^submodule\.(.+)\.path\n(.+)$/s.exec(setting) ?? []
    const module = join(gitDir, 'modules', name)
    // These names come from the repository, so check that Git knows each as a submodule.
    const isModule = name && !name.split('/').includes('..') && (await executor.isThere(join(module, 'HEAD')))
    if (isModule && (await git('ls-files', '--stage', '--', `:(literal)${path}`)).startsWith('160000 '))
      await writeStagedFiles({ location, path: join(folder, path) }, module)
  }
}

const fields = (output: string) => output.split('\0').filter(Boolean)
