import { createWorkspaceExecutor } from './executor.ts'
import type { Place } from './location.ts'
import { runningCommandsScript } from './setup/running.ts'

/** Those that change a worktree or the branch on it. */
const changing = / (add|commit|merge|rebase|reset|checkout|cherry-pick|revert|am|submodule|push) /

/** The Git commands that still work in a worktree though nobody here waits for them: the application has ended before
 * they did, or the connection to their host. On Windows they end with it. */
export async function earlierGit({ location, path }: Place): Promise<string[]> {
  if (location.kind === 'local' && process.platform === 'win32') return []
  const ask = () =>
    createWorkspaceExecutor(location).exec({
      command: 'sh',
      args: ['-c', runningCommandsScript],
      timeoutMs: 15_000,
    })
  // The first question may still go over the connection that was lost.
  const { stdout } = await ask().catch(ask)
  return stdout
    .split('\n')
    .filter((line) => /^\S*git -C /.test(line) && line.includes(` -C ${path} `) && changing.test(line))
    .map((line) => `git${changing.exec(line)![0]}`.trim())
}
