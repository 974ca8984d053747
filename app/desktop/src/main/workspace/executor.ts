import { resolve } from 'node:path'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import type { WorkspaceExecutor } from './executor-interface.ts'
import { localExecutor } from './local-executor.ts'
import { expandLocalHome, localDirectoryWritable } from './location.ts'
import { formatSshError, runSshScript } from './ssh.ts'
import { createSshExecutor } from './ssh-executor.ts'

export function createWorkspaceExecutor(location: WorkspaceLocation | null | undefined): WorkspaceExecutor {
  const normal = normalizeWorkspaceLocation(location)
  return normal.kind === 'ssh' ? createSshExecutor(normal) : localExecutor
}

const remotePathResolveScript = `case $1 in
  ''|'~') printf '%s\\n' "$HOME" ;;
  '~/'*) printf '%s/%s\\n' "$HOME" "\${1#??}" ;;
  /*) printf '%s\\n' "$1" ;;
  *) printf '%s/%s\\n' "$(pwd)" "$1" ;;
esac`

/** Returns the absolute path on an SSH host for a path that the user has typed, such as "~/code". */
async function resolveRemotePath(executor: WorkspaceExecutor, path: string): Promise<string> {
  const requested = path.trim() || '~'
  if (requested.startsWith('/')) return requested
  const { stdout } = await executor.exec({
    command: 'sh',
    args: ['-c', remotePathResolveScript, 'quillmere-resolve-path', requested],
    timeoutMs: 15_000,
  })
  const resolved = stdout.trim()
  if (!resolved.startsWith('/')) throw new Error(`Unable to resolve remote path: ${requested}`)
  return resolved
}

/** Returns the absolute path for a path that the user has typed, on this machine or an SSH host. */
export const resolveWorkspacePath = async (location: WorkspaceLocation, path: string): Promise<string> => {
  const executor = createWorkspaceExecutor(location)
  return executor.location.kind === 'ssh' ? resolveRemotePath(executor, path) : resolve(expandLocalHome(path))
}

const writableScript = `if [ ! -e "$1" ]; then echo "No such directory: $1" >&2; exit 1; fi
if [ ! -d "$1" ]; then echo 'Selected path is not a directory.' >&2; exit 1; fi
if [ ! -w "$1" ]; then echo "Permission denied: $1" >&2; exit 1; fi`

/** Rejects unless the path is a folder in which the user may write. */
export async function workspaceDirectoryWritable(location: WorkspaceLocation, path: string): Promise<void> {
  const normal = normalizeWorkspaceLocation(location)
  if (normal.kind === 'local') return localDirectoryWritable(path)
  await runSshScript(normal.target, writableScript, [path], { timeoutMs: 15_000 }).catch((error) => {
    throw new Error(formatSshError(error))
  })
}
