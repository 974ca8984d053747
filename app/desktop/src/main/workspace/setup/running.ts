import { setTimeout as pause } from 'node:timers/promises'
import type { WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { pushStep, stoppable } from '../git/steps.ts'

/** Prints the command line of everything that runs. Small systems have another `ps`, or none. */
export const runningCommandsScript = `ps -A -ww -o args= 2>/dev/null || {
  [ -r /proc/self/cmdline ] || exit
  for line in /proc/[0-9]*/cmdline; do { tr '\\000' ' ' < "$line"; } 2>/dev/null; echo; done
}`

/** A set-up that was cut off may have left a Git that still fills the folder of its worktree. When that fails, as it cannot
 * report to us any more, it deletes the folder by its name: no other one may be there before it has ended. */
export async function earlierSetupEnded(location: WorkspaceLocation, segment: string): Promise<void> {
  // There it ended with the application that had started it.
  if (location.kind === 'local' && process.platform === 'win32') return
  const { exec } = createWorkspaceExecutor(location)
  for (let told = ''; ; await pause(1000, undefined, stoppable())) {
    const { stdout } = await exec({ command: 'sh', args: ['-c', runningCommandsScript], ...stoppable() })
    const running = stdout
      .split('\n')
      .find((line) => /^\S*git .* worktree add /.test(line) && `${line} `.includes(`.worktrees/${segment} `))
    if (!running) return
    if (running !== told)
      pushStep('info', `Waiting for an earlier set-up of this task to end: ${running}`, 'creating-worktree')
    told = running
  }
}
