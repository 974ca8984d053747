import type { Project } from '@quillmere/domain/cloud-records'
import { readGitFailure } from '@quillmere/domain/git-failure'
import type { GitCommitRecord } from '@quillmere/domain/workspace-records'
import { getBridge } from '../lib/bridge.ts'
import { t } from '../text/t.ts'
import { mapWithConcurrency } from './map-with-concurrency.ts'
import type { DailySummaryGitCommit, DailySummaryRange } from './records.ts'
import { compareNewest } from './times.ts'

const MAX_CONCURRENT_LOGS = 3
/** Maximum number of commits that are read for each project. If there are more, the oldest ones are left out. */
const COMMIT_LIMIT = 500

/** Returns the commits of all projects, the newest first. If two projects have the same repository, its commits are
 * only counted for the first one. */
export async function loadGitCommitsForProjects(
  projects: readonly Project[],
  range: DailySummaryRange,
  onMissing: (problem: string) => void,
): Promise<DailySummaryGitCommit[]> {
  const withRepository = projects.filter(({ repositoryUrl }) => repositoryUrl.trim())
  const logs = await mapWithConcurrency(withRepository, MAX_CONCURRENT_LOGS, async (project) => {
    const log = await getBridge()?.workspace.listProjectGitCommits({
      projectId: project.id,
      projectName: project.name,
      repositoryUrl: project.repositoryUrl,
      sinceIso: range.startIso,
      untilIso: range.endIso,
      limit: COMMIT_LIMIT,
    })
    if (log?.ok === false) onMissing(`${project.name}: ${readGitFailure(log.error ?? '').sentence}`)
    if (log?.truncated) onMissing(t('dailySummaryMoreCommits', { name: project.name, count: COMMIT_LIMIT }))
    return log?.ok ? log.commits.map((commit) => toDailySummaryGitCommit(commit, project)) : []
  })
  const seen = new Set<string>()
  return logs
    .flat()
    .filter(({ hash }) => !seen.has(hash) && seen.add(hash))
    .sort((left, right) => compareNewest(left.committedAt, right.committedAt))
}

const toDailySummaryGitCommit = (commit: GitCommitRecord, { id, name }: Project): DailySummaryGitCommit => ({
  ...commit,
  projectId: id,
  projectName: name,
  totalFiles: commit.files.length,
})
