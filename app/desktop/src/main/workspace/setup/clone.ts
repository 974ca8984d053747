import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { hostname } from 'node:os'
import { basename, join } from 'node:path'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import { isAlive } from '../../shell/alive.ts'
import { createWorkspaceExecutor } from '../executor.ts'
import { gitQuery, runGitInLocation } from '../git/run.ts'
import { progressSteps, stoppable, throwIfStopped } from '../git/steps.ts'
import { dirnameForLocation, type LocatedPath, workspacePathJoin } from '../location.ts'
import { runningCommandsScript } from '../orphaned-git.ts'
import { runSshScript } from '../ssh.ts'
import { checkOut } from './hooks.ts'

/** Clones in a folder of its own and moves the finished clone, so that whatever stops it leaves no half clone that the
 * next set-up would take for a whole one. */
export async function cloneRepository(
  { location, path: clonePath }: LocatedPath,
  repositoryUrl: string,
): Promise<void> {
  const tellProgress = progressSteps('cloning')
  const executor = createWorkspaceExecutor(location)
  const parent = dirnameForLocation(location, clonePath)
  // Another machine may clone into the same folder, on a network disk or an SSH host. Its name may begin with ours.
  const mark = `.${basename(clonePath)}.cloning-${hostname()}@`
  if (location.kind === 'local') await removeAbandoned(parent, mark)
  else
    await runSshScript(location.target, removeAbandonedOnHost, [
      workspacePathJoin(location, parent, mark),
    ]).catch(() => {})
  const owner = location.kind === 'local' ? process.pid : randomUUID()
  const folder = workspacePathJoin(location, parent, `${mark}${owner}`)
  const temporary = workspacePathJoin(location, folder, basename(clonePath))
  const settings = workspacePathJoin(location, folder, 'settings')
  const named = (text: string) => text.replaceAll(`-C ${settings} `, '').replaceAll(temporary, clonePath)
  // A user's own setting may give the remote another name.
  const args = [
    'clone',
    '--progress',
    '--origin',
    'origin',
    '--',
    checkedRepositoryUrl(repositoryUrl),
    temporary,
  ]
  try {
    // Users choose keys by folder, and Git tells such settings only inside a repository.
    await runGitInLocation(location, ['init', '--quiet', settings], parent, stoppable())
    await checkOut(
      'cloning',
      () =>
        runGitInLocation(
          location,
          ['-C', settings, ...args],
          parent,
          stoppable({ onProgress: (line) => tellProgress(named(line)) }),
        ),
      async () => {
        const status = ['status', '--porcelain', '--untracked-files=no']
        return !/^(D|.D)/m.test((await gitQuery({ location, path: temporary }, status)).stdout)
      },
    )
    throwIfStopped()
    await executor.move(temporary, clonePath)
  } catch (error) {
    if (error instanceof Error) error.message = named(error.message)
    throw error
  } finally {
    await executor.remove(folder).catch(() => {})
  }
}

/** Clones that an earlier run of the application could not clean up. */
async function removeAbandoned(parent: string, mark: string): Promise<void> {
  for (const name of await readdir(parent)) {
    if (!name.startsWith(mark)) continue
    const pid = Number(name.slice(mark.length))
    if (pid === process.pid || !isAlive(pid)) await rm(join(parent, name), { recursive: true, force: true })
  }
}

/** The same on an SSH host, which goes on with a clone for a while when its connection was lost. */
const removeAbandonedOnHost = `running=$(${runningCommandsScript})
for clone in "$1"*; do
  case $running in *"$clone"*) ;; *) rm -rf -- "$clone" ;; esac
done`
