import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { checkedRepositoryUrl } from '@quillmere/domain/repository-url'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { type GitOptions, runGitInLocation } from '../git/run.ts'
import { dirnameForLocation, workspacePathJoin } from '../location.ts'
import { throwIfAborted } from '../process.ts'
import { runSshScript } from '../ssh.ts'

/** Clones under a name of its own and moves the finished clone, so that whatever stops it leaves no half clone that
 * the next set-up would take for a whole one. */
export async function cloneRepository(
  location: WorkspaceLocation,
  repositoryUrl: string,
  clonePath: string,
  options: GitOptions,
): Promise<void> {
  const executor = createWorkspaceExecutor(location)
  const parent = dirnameForLocation(location, clonePath)
  const mark = `.${basename(clonePath)}.cloning-`
  if (location.kind === 'local') await removeAbandoned(parent, mark)
  else
    await runSshScript(location.target, removeAbandonedOnHost, [
      workspacePathJoin(location, parent, mark),
    ]).catch(() => {})
  const temporary = workspacePathJoin(
    location,
    parent,
    mark + (location.kind === 'local' ? process.pid : randomUUID()),
  )
  const named = (text: string) => text.replaceAll(temporary, clonePath)
  // A user's own setting may give the remote another name.
  const args = ['clone', '--progress', '--origin', 'origin', '--']
  try {
    await runGitInLocation(location, [...args, checkedRepositoryUrl(repositoryUrl), temporary], parent, {
      signal: options.signal,
      onProgress: (line) => options.onProgress?.(named(line)),
    })
    throwIfAborted(options.signal)
    await executor.move(temporary, clonePath)
  } catch (error) {
    await executor.remove(temporary).catch(() => {})
    if (error instanceof Error) error.message = named(error.message)
    throw error
  }
}

/** Clones that an earlier run of the application could not clean up. */
async function removeAbandoned(parent: string, mark: string): Promise<void> {
  for (const name of await readdir(parent)) {
    if (!name.startsWith(mark) || isRunning(Number(name.slice(mark.length)))) continue
    await rm(join(parent, name), { recursive: true, force: true })
  }
}

/** The same on an SSH host, which goes on with a clone for a while when its connection was lost. */
const removeAbandonedOnHost = `running=$(ps -A -ww -o args=)
for clone in "$1"*; do
  case $running in *"$clone"*) ;; *) rm -rf -- "$clone" ;; esac
done`

function isRunning(pid: number): boolean {
  try {
    return pid !== process.pid && process.kill(pid, 0)
  } catch {
    return false
  }
}
