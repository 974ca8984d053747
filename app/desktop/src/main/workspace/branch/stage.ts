import { pastHeldIndex } from '../git/locks.ts'
import { type GitOptions, gitAt } from '../git/run.ts'
import type { Place } from '../location.ts'

/** Runs `git add`. In a sparse checkout Git takes new files outside the chosen folders only when it is told so, in words
 * that versions before 2.34 do not know: those take the files by themselves. */
export async function stage(place: Place, args: string[], options?: GitOptions): Promise<void> {
  const add = (...more: string[]) =>
    pastHeldIndex(place, () => gitAt(place, ['add', ...more, ...args], options))
  await add().catch((error: Error) => {
    if (!error.message.includes('outside of your sparse-checkout')) throw error
    return add('--sparse')
  })
}
