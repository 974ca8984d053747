import { inLanguage } from '../text/t.ts'
import { distinctTexts, groupBy, linesOf, rankLabels, sum } from './figures.ts'
import { areaLabelFromPath } from './path-labels.ts'
import type { DailySummaryGitCommit } from './records.ts'
import { compareNewest, latestTimestamp } from './times.ts'

const ITEM_LIMIT = 24
const SUBJECT_LIMIT = 8
const FILE_LIMIT = 12
/** Separates the parts of a combined key. This character does not occur in ids, e-mail addresses and labels. */
const UNIT_SEPARATOR = '\u001f'

/** What one author has committed in one area of a project, such as the server. */
export interface CommitProgressItem {
  latestAt: string
  projectName: string
  authorName: string
  authorEmail: string
  area: string
  summary: string
  representativeChanges: string[]
  keyFiles: string[]
  commitCount: number
  changeSize: { files: number; added: number; deleted: number }
}

/** Combines the commits of the same project, author and area. `commits` must be sorted with the newest first. The
 * result is sorted in the same way. */
export function createCommitProgressItems(commits: readonly DailySummaryGitCommit[]): CommitProgressItem[] {
  const groups = groupBy(commits, (commit) =>
    [commit.projectId, normalizeAuthorKey(commit), deriveCommitArea(commit)].join(UNIT_SEPARATOR),
  )
  return [...groups.values()]
    .map(toCommitProgressItem)
    .sort((left, right) => compareNewest(left.latestAt, right.latestAt))
    .slice(0, ITEM_LIMIT)
}

const normalizeAuthorKey = ({ authorEmail, authorName }: DailySummaryGitCommit) =>
  (authorEmail.trim() || authorName.trim() || 'unknown').toLowerCase()

/** Returns the area of the project in which a commit has changed the most lines. */
const deriveCommitArea = ({ files }: Pick<DailySummaryGitCommit, 'files'>): string =>
  rankLabels(files, areaLabelFromPath)[0] ?? areaLabelFromPath('')

function toCommitProgressItem(commits: DailySummaryGitCommit[]): CommitProgressItem {
  const { projectName, authorName, authorEmail, ...newest } = commits[0]!
  const area = deriveCommitArea(newest)
  const subjects = distinctTexts(
    commits.map(({ subject }) => subject.replace(/\s+/g, ' ')),
    SUBJECT_LIMIT,
  )
  const files = groupBy(
    commits.flatMap((commit) => commit.files),
    ({ path }) => path,
  )
  const ranked = [...files]
    .map(([path, changes]) => ({ path, lines: sum(changes, linesOf) }))
    .sort((left, right) => right.lines - left.lines || left.path.localeCompare(right.path))
  const changes = subjects.slice(0, 3)
  return {
    latestAt: latestTimestamp(commits.map(({ committedAt }) => committedAt)),
    projectName,
    authorName,
    authorEmail,
    area,
    summary: inLanguage(
      `${authorName || 'A member'} worked on ${area}: ${changes.join('; ') || 'code changes'}.`,
      `${authorName || '项目成员'} 在${area}集中推进：${changes.join('；') || '推进代码变更'}。`,
    ),
    representativeChanges: subjects,
    keyFiles: ranked.slice(0, FILE_LIMIT).map(({ path }) => path),
    commitCount: commits.length,
    changeSize: {
      files: files.size,
      added: sum(commits, ({ totalAdded }) => totalAdded),
      deleted: sum(commits, ({ totalDeleted }) => totalDeleted),
    },
  }
}
