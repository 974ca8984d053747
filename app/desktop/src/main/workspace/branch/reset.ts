import { formatPathList } from '@quillmere/domain/git-operation'
import type {
  GitOperationResult,
  TaskWorkspaceRequest,
  WorkspaceLocation,
} from '@quillmere/domain/workspace-records'
import { askGit } from '../git/ask.ts'
import { readWorktree } from '../git/look.ts'
import { gitAt, moveAt } from '../git/run.ts'
import { pushStep, withSteps } from '../git/steps.ts'
import { readCommittableChanges } from './commit.ts'
import { logSteps, requireTaskWorktreePath } from './task-worktree.ts'

/** Throws away every uncommitted change of a worktree. */
export const resetTaskChanges = ({ taskBinding }: TaskWorkspaceRequest): Promise<GitOperationResult> =>
  withSteps<GitOperationResult>(
    { fallback: 'Reset failed.', describe: (_, message) => ({ message, answer: { changedFiles: [] } }) },
    async (steps) => {
      const { location, path } = await requireTaskWorktreePath(taskBinding)
      logSteps(steps, 'reset-changes', taskBinding)
      pushStep(steps, 'info', 'Checking task worktree status...', 'validating')
      const { changedFiles, answers } = await readCommittableChanges(location, path, [overlookedArgs])
      if (changedFiles.length === 0) throw new Error('No changes to reset.')
      await assertNothingOverlooked(location, path, answers[0])

      // While the changed ignore file still holds: after the reset, files that it hid would count as untracked.
      pushStep(steps, 'info', 'Removing untracked files...', 'creating-worktree')
      await gitAt(location, path, ['clean', '-fd'])
      pushStep(steps, 'info', 'Resetting tracked changes to HEAD...', 'creating-worktree')
      await moveAt(location, path, ['reset', '--hard', 'HEAD'])

      // Git leaves repositories inside the worktree alone: they may hold work that was never pushed.
      const { status } = await readWorktree(location, path)
      const changed = new Set(status.entries.map((entry) => entry.path))
      const left = changedFiles.filter((file) => changed.has(file.path)).map((file) => file.path)
      const discarded = changedFiles.filter((file) => !changed.has(file.path))
      if (discarded.length === 0)
        throw new Error(`Repositories inside the worktree are left in place: ${formatPathList(left)}.`)
      if (left.length > 0) pushStep(steps, 'info', `Left in place: ${formatPathList(left)}.`, 'ready')
      const count = `${discarded.length} changed file${discarded.length === 1 ? '' : 's'}`
      pushStep(steps, 'success', `Reset ${count}.`, 'ready')
      return { changedFiles: discarded }
    },
  )

const overlookedArgs = ['ls-files', '-v', '-z']

/** Fails when files have changed of which Git was told to assume that they never do. Nobody was asked about those, and a
 * reset would take them along. */
async function assertNothingOverlooked(location: WorkspaceLocation, path: string, files = ''): Promise<void> {
  // A small letter marks them.
  const marked = Array.from(files.matchAll(/(?:^|\0)[a-z] ([^\0]+)/g), ([, name]) => name!)
  if (marked.length === 0) return
  const [known = '', found = ''] = await askGit(location, path, [
    ['--literal-pathspecs', 'ls-files', '--stage', '-z', '--', ...marked],
    ['hash-object', '--', ...marked],
  ])
  const objects = new Map(Array.from(known.matchAll(/\d+ (\w+) 0\t([^\0]+)/g), ([, id, name]) => [name!, id]))
  const now = found.split('\n')
  const changed = marked.filter((name, index) => now[index] !== objects.get(name))
  if (changed.length > 0)
    throw new Error(
      `A reset would also discard changes that Git was told to overlook: ${formatPathList(changed)}. Run \`git update-index --no-assume-unchanged\` on them to see them, then reset.`,
    )
}
