import type {
  AgentTurnChangedFile,
  AgentTurnChangeSummary,
  GitChangeSnapshot,
  GitChangeSummaryRequest,
  GitChangeSummaryResult,
  TaskWorkspaceRequest,
} from '@quillmere/domain/workspace-records'
import { worktreeOf } from '../location.ts'
import { MAX_LISTED_FILES, readChangedFiles } from './info.ts'
import { missingWorktree, readWorktree } from './look.ts'
import { gitQuery } from './run.ts'
import { numstatArgs, parseNumstat } from './status.ts'
import { failureText } from './steps.ts'

/** The uncommitted changes of a worktree, to be compared with a later state. */
export async function getTaskGitChangeSnapshot({
  taskBinding,
}: TaskWorkspaceRequest): Promise<GitChangeSnapshot> {
  const place = worktreeOf(taskBinding)
  const { path } = place
  try {
    if (!path) throw new Error(missingWorktree)
    const { status, ...look } = await readWorktree(place)
    const text = async (args: string[]) => (await gitQuery(place, args)).stdout
    const head = status.head || (await text(['rev-parse', 'HEAD'])).trim()
    // Counts that are missing here would later all be taken for the agent's work.
    const counted = look.counted ?? parseNumstat(await text(numstatArgs))
    const files = await readChangedFiles(place, status, counted)
    return {
      ok: true,
      head,
      worktreePath: path,
      files: files.map(({ path, status, additions, deletions }) => ({
        path,
        status,
        added: additions,
        deleted: deletions,
      })),
    }
  } catch (error) {
    return { ok: false, error: failureText(error, 'Failed to read Git change snapshot.') }
  }
}

/** What grew in a worktree since an earlier snapshot. */
export async function summarizeTaskGitChanges({
  taskBinding,
  baseline,
}: GitChangeSummaryRequest): Promise<GitChangeSummaryResult> {
  const current = await getTaskGitChangeSnapshot({ taskBinding })
  if (!current.ok) return current
  const comparable =
    baseline?.ok && baseline.worktreePath === current.worktreePath && baseline.head === current.head
  return { ok: true, summary: comparable ? growth(baseline.files, current.files) : null }
}

function growth(
  before: AgentTurnChangedFile[],
  after: AgentTurnChangedFile[],
): AgentTurnChangeSummary | null {
  const known = new Map(before.map((file) => [file.path, file]))
  const files = after
    .map((file) => {
      const old = known.get(file.path)
      return {
        ...file,
        added: Math.max(0, file.added - (old?.added ?? 0)),
        deleted: Math.max(0, file.deleted - (old?.deleted ?? 0)),
      }
    })
    .filter(({ path, added, deleted }) => added > 0 || deleted > 0 || !known.has(path))
  if (files.length === 0) return null
  const sum = (field: 'added' | 'deleted') => files.reduce((total, file) => total + file[field], 0)
  return {
    totalFiles: files.length,
    totalAdded: sum('added'),
    totalDeleted: sum('deleted'),
    files: files.slice(0, MAX_LISTED_FILES),
  }
}
