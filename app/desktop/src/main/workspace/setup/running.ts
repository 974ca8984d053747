import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'

/** Prints the command line of everything that runs. Small systems have another `ps`, or none. */
export const runningCommandsScript = `ps -A -ww -o args= 2>/dev/null || {
  [ -r /proc/self/cmdline ] || exit
  for line in /proc/[0-9]*/cmdline; do { tr '\\000' ' ' < "$line"; } 2>/dev/null; echo; done
}`

/** Whether a Git still fills the folder of a new worktree. True also when nobody can tell. */
export async function isBeingMade(location: WorkspaceLocation, segment: string): Promise<boolean> {
  // There it ended with the application that had started it.
  if (location.kind === 'local' && process.platform === 'win32') return false
  try {
    const { stdout } = await createWorkspaceExecutor(location).exec({
      command: 'sh',
      args: ['-c', runningCommandsScript],
      timeoutMs: 15_000,
    })
    return stdout
      .split('\n')
      .some((line) => line.includes(' worktree add ') && `${line} `.includes(`.worktrees/${segment} `))
  } catch {
    return true
  }
}
