import type { WorkspaceSetupInput } from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { resolvePreparedRef } from '../git/refs.ts'
import { committingOptions, gitAt, type PreparedWorkspace } from '../git/run.ts'
import { failureText, progressSteps, pushStep, stoppable } from '../git/steps.ts'
import { isAbortError } from '../process.ts'
import { identityOrStep } from './identity.ts'
import { fetchOrigin } from './repository.ts'

export const firstCommitMessage = 'Initialize repository'

export function initialProjectReadmeContent(projectName: string): string {
  const title = projectName
    .trim()
    .replace(/[\r\n#]+/g, ' ')
    .trim()
  return `# ${title || 'Quillmere Project'}\n\nInitialized by Quillmere.\n`
}

/** Creates the first commit of an empty repository, which contains only a README, and pushes it. */
export async function initializeEmptyRepository(
  prepared: PreparedWorkspace,
  base: string,
  input: WorkspaceSetupInput,
): Promise<void> {
  const { location, path } = prepared
  const git = (...args: string[]) => gitAt(prepared, args, stoppable())
  const message = `Repository has no commits. Initializing ${base} with README.md...`
  pushStep('info', message, 'creating-worktree')
  const identity = identityOrStep(input)
  const author = identity ? ['-c', `user.name=${identity.name}`, '-c', `user.email=${identity.email}`] : []
  await git('checkout', '-B', base)
  const readme = { path: 'README.md', contents: initialProjectReadmeContent(input.projectName) }
  await createWorkspaceExecutor(location).createMissing(path, { files: [readme] })
  await git('add', '--', 'README.md')
  if (!(await git('diff', '--cached', '--name-only', '--', 'README.md')).stdout.trim())
    throw new Error('Unable to initialize empty repository because README.md was not staged.')
  // Commit only the README. If the user has staged other files, they stay staged.
  await git(...author, ...committingOptions, 'commit', '-m', firstCommitMessage, '--', 'README.md')

  const onProgress = progressSteps('creating-worktree')
  try {
    await gitAt(prepared, ['push', '--progress', '-u', 'origin', base], stoppable({ onProgress }))
    pushStep('success', `Initialized ${base} and pushed it to origin.`, 'creating-worktree')
  } catch (error) {
    if (isAbortError(error)) throw error
    // The push may have failed because another user has pushed a first commit meanwhile. If so, use that commit.
    await fetchOrigin(prepared)
    if (!(await resolvePreparedRef(prepared, `refs/remotes/origin/${base}`)))
      throw new Error(`Unable to push initial ${base} branch to origin: ${failureText(error, 'push failed')}`)
    pushStep('info', `Origin already has ${base}. Continuing with the fetched branch.`, 'fetching')
  }
}
