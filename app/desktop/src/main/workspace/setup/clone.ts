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

/** Clones a repository into a temporary folder, then moves the clone to `path`. If the application is closed
 * meanwhile, the next set-up finds no incomplete clone there. */
export async function cloneRepository(
  { location, path: clonePath }: LocatedPath,
  repositoryUrl: string,
): Promise<void> {
  const reportProgress = progressSteps('cloning')
  const executor = createWorkspaceExecutor(location)
  const parent = dirnameForLocation(location, clonePath)
  // The parent folder may be on a network disk or an SSH host, where other computers clone, too. So the name of the
  // temporary folder contains the name of this computer. "@" ends that name: otherwise "mac" would also match the
  // folders of "mac2".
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
  // `--origin`, because the user's Git settings may define another default name for the remote.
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
    // Run the clone inside an empty repository. Users may choose an SSH key by folder (`includeIf`), and Git reads such
    // settings only inside a repository.
    await runGitInLocation(location, ['init', '--quiet', settings], parent, stoppable())
    await checkOut(
      'cloning',
      () =>
        runGitInLocation(
          location,
          ['-C', settings, ...args],
          parent,
          stoppable({ onProgress: (line) => reportProgress(named(line)) }),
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

/** Deletes incomplete clones that an earlier run of the application has left behind. */
async function removeAbandoned(parent: string, mark: string): Promise<void> {
  for (const name of await readdir(parent)) {
    if (!name.startsWith(mark)) continue
    const pid = Number(name.slice(mark.length))
    if (pid === process.pid || !isAlive(pid)) await rm(join(parent, name), { recursive: true, force: true })
  }
}

/** Deletes incomplete clones on an SSH host. Clones that a running command uses are kept: after a lost connection,
 * the host continues a clone for a while. */
const removeAbandonedOnHost = `running=$(${runningCommandsScript})
for clone in "$1"*; do
  case $running in *"$clone"*) ;; *) rm -rf -- "$clone" ;; esac
done`
