import { retryOnHeldIndex } from '../git/locks.ts'
import { committingOptions, gitAt, gitQuery } from '../git/run.ts'
import { pushStep, stoppable } from '../git/steps.ts'
import type { LocatedPath } from '../location.ts'
import { isAbortError } from '../process.ts'

/** Commits what is staged. The user can stop the commit until Git has created it, for example while a hook is
 * running. */
export async function commitStaged(worktree: LocatedPath, message: string): Promise<void> {
  const head = () => gitQuery(worktree, ['rev-parse', '--verify', '--quiet', 'HEAD']).catch(() => undefined)
  const before = await head()
  try {
    await retryOnHeldIndex(worktree, () =>
      gitAt(worktree, [...committingOptions, 'commit', '--quiet', '-m', message], stoppable()),
    )
  } catch (error) {
    if (!isAbortError(error)) throw error
    const after = await head()
    if (!after || after.stdout === before?.stdout) throw error
    pushStep('info', 'The commit was there already. Only a hook that came after it was stopped.', 'ready')
  }
}
