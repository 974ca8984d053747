import type {
  GitOperationKind,
  GitOperationState,
  WorkspaceLocation,
} from '@quillmere/domain/workspace-records'
import { createWorkspaceExecutor } from '../executor.ts'
import { normalizeResolvedWorkspacePath, workspacePathJoin } from '../location.ts'
import { readCurrentBranch } from './refs.ts'
import { gitAt, gitQuery } from './run.ts'

/** The operation that stopped half-way in a worktree, if any. Never fails. */
export async function readGitOperationState(
  location: WorkspaceLocation,
  worktreePath: string,
  fallbackBranch = '',
): Promise<GitOperationState | undefined> {
  const answer = await gitAt(location, worktreePath, ['rev-parse', '--git-dir']).catch(() => undefined)
  if (!answer) return undefined
  const gitDir = normalizeResolvedWorkspacePath(location, worktreePath, answer.stdout)
  const executor = createWorkspaceExecutor(location)
  const has = (name: string) => executor.exists(workspacePathJoin(location, gitDir, name))
  const read = (name: string) => readGitStateFile(location, gitDir, name)
  const conflictedFiles = await readConflictedFiles(location, worktreePath)

  for (const folder of ['rebase-merge', 'rebase-apply']) {
    if (!(await has(folder))) continue
    return withoutEmpty({
      kind: 'rebase',
      conflictedFiles,
      branch: (await read(`${folder}/head-name`))?.replace(/^refs\/heads\//, '') || fallbackBranch,
      target: (await read(`${folder}/onto_name`)) ?? (await read(`${folder}/onto`)),
      originalHead: await read(`${folder}/orig-head`),
      stoppedCommit: await read(`${folder}/stopped-sha`),
      message: await read(`${folder}/message`),
    })
  }
  for (const [kind, file] of pausedBy) {
    if (!(await has(file))) continue
    const branch = await readCurrentBranch(location, worktreePath, fallbackBranch)
    return withoutEmpty({
      kind,
      conflictedFiles,
      branch,
      target: await read(file),
      message: await read('MERGE_MSG'),
    })
  }
  if (conflictedFiles.length === 0) return undefined
  const branch = await readCurrentBranch(location, worktreePath, fallbackBranch)
  return withoutEmpty({ kind: 'unknown', conflictedFiles, branch })
}

const pausedBy: [GitOperationKind, string][] = [
  ['merge', 'MERGE_HEAD'],
  ['cherry-pick', 'CHERRY_PICK_HEAD'],
  ['revert', 'REVERT_HEAD'],
]

const withoutEmpty = (state: GitOperationState): GitOperationState =>
  Object.fromEntries(Object.entries(state).filter(([, value]) => value)) as unknown as GitOperationState

/** The paths that Git could not merge, as they are named in the worktree. */
export const readConflictedFiles = (location: WorkspaceLocation, worktreePath: string): Promise<string[]> =>
  gitQuery(location, worktreePath, ['diff', '--name-only', '--diff-filter=U', '-z']).then(
    ({ stdout }) => [...new Set(stdout.split('\0').filter(Boolean))].sort((a, b) => a.localeCompare(b)),
    () => [],
  )

/** The trimmed text of a file of the Git directory; nothing when it is missing, empty or unreadable. */
export const readGitStateFile = (
  location: WorkspaceLocation,
  dir: string,
  name: string,
): Promise<string | undefined> =>
  createWorkspaceExecutor(location)
    .readTextFile(workspacePathJoin(location, dir, name))
    .then(
      (text) => text.trim() || undefined,
      () => undefined,
    )
