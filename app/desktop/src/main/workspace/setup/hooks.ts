import type { WorkspacePhase } from '@quillmere/domain/workspace-records'
import { pushStep } from '../git/steps.ts'
import { CommandError } from '../process.ts'
import { isUnreachable } from '../ssh.ts'

/** Checks files out. Git also fails when all is there and only the user's `post-checkout` hook has failed: then the
 * work goes on, and a step tells it. */
export async function checkOut(
  status: WorkspacePhase,
  work: () => Promise<unknown>,
  isWhole: () => Promise<boolean>,
): Promise<void> {
  try {
    await work()
  } catch (error) {
    const isOurs = error instanceof CommandError && !isUnreachable(error)
    if (!isOurs || !(await isWhole().catch(() => false))) throw error
    const words = (error.stderr || error.stdout)
      .trim()
      .split(/[\r\n]+/)
      .at(-1)
    pushStep('info', `All files are there, but a post-checkout hook failed: ${words}`, status)
  }
}
