import { inLanguage } from '../text/t.ts'
import { distinctTexts, groupBy, rankLabels, sum } from './figures.ts'
import { moduleLabelFromPath } from './path-labels.ts'
import { memberByCommitAuthor } from './people.ts'
import type { DailySummaryGitCommit, DailySummaryMember, MemberWorkSummary } from './records.ts'
import { compareNewest, latestTimestamp } from './times.ts'

/** Functions that summarize the commits of each person. */

type CommitType = 'feature' | 'bugfix' | 'improvement' | 'other'

/** Patterns by which a commit's type is recognized from its subject line. The first match counts. */
const TYPES: [CommitType, tag: RegExp, words: RegExp][] = [
  ['feature', /^\[(feature|feat|功能)\]/i, /\b(feat|feature)\b/],
  ['bugfix', /^\[(bugfix|fix|修复)\]/i, /\bfix\b|bug|修复/],
  ['improvement', /^\[(improvement|improve|refactor|perf|优化|改进)\]/i, /improve|refactor|perf|优化|改进/],
]
const LEADING_TAG = /^\[(feature|feat|improvement|improve|bugfix|fix|refactor|perf|功能|改进|修复)\]\s*/i

export const commitTypeBucket = (subject: string): CommitType =>
  TYPES.find(([, tag, words]) => tag.test(subject) || words.test(subject.trim().toLowerCase()))?.[0] ??
  'other'

export function normalizeCommitTitle(subject: string): string {
  const firstLine = subject.trim().split('\n', 1)[0]!
  return firstLine.trim().replace(LEADING_TAG, '').trim() || inLanguage('Code changes', '代码变更')
}

/** Returns one summary for each person. The person with the newest commit comes first. */
export function createMemberWorkSummaries(
  members: readonly DailySummaryMember[],
  commits: readonly DailySummaryGitCommit[],
): MemberWorkSummary[] {
  const work = commits.map((commit) => ({ commit, member: memberByCommitAuthor(members, commit) }))
  return [...groupBy(work, ({ member }) => member.id).values()]
    .map((own) =>
      toMemberWorkSummary(
        own[0]!.member,
        own.map(({ commit }) => commit),
      ),
    )
    .sort((left, right) => compareNewest(left.latestAt, right.latestAt))
}

function toMemberWorkSummary(
  member: DailySummaryMember,
  commits: DailySummaryGitCommit[],
): MemberWorkSummary {
  const files = commits.flatMap((commit) => commit.files)
  const titles: Record<CommitType, string[]> = { feature: [], improvement: [], bugfix: [], other: [] }
  for (const { subject } of commits) titles[commitTypeBucket(subject)].push(normalizeCommitTitle(subject))
  const figures = {
    commitCount: commits.length,
    changedFiles: new Set(files.map(({ path }) => path)).size,
    totalAdded: sum(commits, ({ totalAdded }) => totalAdded),
    totalDeleted: sum(commits, ({ totalDeleted }) => totalDeleted),
  }
  return {
    id: member.id,
    memberId: member.id,
    memberName: member.name,
    memberEmail: member.email,
    memberInitials: member.initials,
    latestAt: latestTimestamp(commits.map(({ committedAt }) => committedAt)),
    ...figures,
    features: distinctTexts(titles.feature, 5),
    improvements: distinctTexts(titles.improvement, 5),
    bugfixes: distinctTexts(titles.bugfix, 5),
    other: distinctTexts(titles.other, 4),
    modules: rankLabels(files, moduleLabelFromPath).slice(0, 5),
    summary: describe(member.name, figures, titles),
  }
}

function describe(
  name: string,
  figures: Pick<MemberWorkSummary, 'commitCount' | 'changedFiles' | 'totalAdded' | 'totalDeleted'>,
  titles: Record<CommitType, string[]>,
): string {
  const { commitCount, changedFiles, totalAdded, totalDeleted } = figures
  const { feature, improvement, bugfix, other } = titles
  const leading = distinctTexts([...feature, ...improvement, ...bugfix, ...other], 3)
  const kinds = [
    feature.length && inLanguage(`features: ${feature.length}`, `${feature.length} 个功能`),
    improvement.length && inLanguage(`improvements: ${improvement.length}`, `${improvement.length} 个改进`),
    bugfix.length && inLanguage(`bugfixes: ${bugfix.length}`, `${bugfix.length} 个修复`),
  ].filter(Boolean)
  const english = [
    `${name}, commits: ${commitCount}, files: ${changedFiles} (+${totalAdded}/-${totalDeleted})`,
    kinds.length ? `, ${kinds.join(', ')}` : '',
    leading.length ? `: ${leading.join('; ')}` : '.',
  ]
  const chinese = [
    `${name} 完成 ${commitCount} 个 commit，改动 ${changedFiles} 个文件（+${totalAdded}/-${totalDeleted}）`,
    kinds.length ? `，包含${kinds.join('、')}` : '',
    leading.length ? `：${leading.join('；')}` : '。',
  ]
  return inLanguage(english, chinese).join('')
}
