import type { WorkspacePhase } from '@quillmere/domain/workspace-records'
import { gitAt } from '../git/run.ts'
import { failureText, pushStep } from '../git/steps.ts'
import { type Place, pathForGit } from '../location.ts'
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

/** Copies the folder of Git hooks from a checkout into a new worktree, where Git ignores that folder: husky, for one, makes
 * it at each install. Git LFS may have put hooks of its own there, which nothing ignores yet. */
export async function copyHooks(checkout: Place, worktree: Place): Promise<void> {
  const args = ['-c', `alias.quillmere-copy-hooks=!f() { ${copyHooksScript}; }; f`, 'quillmere-copy-hooks']
  await gitAt(worktree, [...args, pathForGit(checkout.location, checkout.path)]).catch((error) => {
    const reason = failureText(error, 'Git failed.')
    pushStep('info', `The Git hooks could not be copied from your checkout: ${reason}`, 'creating-worktree')
  })
}

const copyHooksScript = `folder=$(git config --type=path core.hooksPath) || return 0
  case $folder in "" | /* | ?:* | *..*) return 0 ;; esac
  folder=\${folder%/}
  committable=$(git ls-files -- "$folder"
    unset $(git rev-parse --local-env-vars)
    cd "$1" && git ls-files --cached --others --exclude-standard -- "$folder")
  if [ -z "$committable" ] && [ -d "$1/$folder" ]
  then mkdir -p "$folder" && cp -R "$1/$folder" "$folder/.."; fi`
