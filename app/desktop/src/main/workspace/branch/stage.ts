import { lstat, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { retryOnHeldIndex } from '../git/locks.ts'
import { type GitOptions, gitAt } from '../git/run.ts'
import { pushStep } from '../git/steps.ts'
import { isDeviceName, type LocatedPath } from '../location.ts'

/** Runs `git add` without the files in `unaddable`: a single file that Git cannot add would make the command fail.
 * In a sparse checkout, Git adds new files outside the chosen folders only with `--sparse`. Git before 2.34 does not
 * know this option, and adds these files without it. */
export async function stage(
  worktree: LocatedPath,
  args: string[],
  unaddable: string[] = [],
  options?: GitOptions,
): Promise<void> {
  const leftOut = unaddable.map((name) => `:(exclude,literal)${name}`)
  const add = (...more: string[]) =>
    retryOnHeldIndex(worktree, () => gitAt(worktree, ['add', ...more, ...args, ...leftOut], options))
  await add().catch((error: Error) => {
    if (!error.message.includes('outside of your sparse-checkout')) throw error
    return add('--sparse')
  })
  for (const name of unaddable)
    if (isDeviceName(worktree.location, name)) await removeEmpty(join(worktree.path, name), name)
    else pushStep('info', `Left out, since another program has it open: ${name}.`, 'creating-worktree')
}

/** Deletes an empty file with the name of a Windows device, such as `nul`: Windows Explorer cannot delete it. */
async function removeEmpty(file: string, name: string): Promise<void> {
  const found = await lstat(file).catch(() => undefined)
  if (found?.size === 0) await rm(file).catch(() => {})
  else pushStep('info', `Left out, since Windows keeps this name for a device: ${name}.`, 'creating-worktree')
}
