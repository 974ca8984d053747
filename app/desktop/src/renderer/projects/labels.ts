import type { Project } from '@quillmere/domain/cloud-records'
import { t } from '../text/t.ts'

/** The number of tasks that need the user's review, by project id or by workflow id. */
export type ReviewCounts = Record<string, number>

export const formatProjectStatus = (project: Project): string => t(project.isArchived ? 'archived' : 'active')

export const reviewAttentionCount = (counts: ReviewCounts, id: string): number =>
  Object.hasOwn(counts, id) ? counts[id]! : 0

export function formatTaskNoticeSummary(count: number): string {
  if (count <= 0) return ''
  return count === 1 ? '1 task needs review' : `${count} tasks need review`
}

export const formatProjectCollapsedTitle = (project: Project, count: number): string =>
  [project.name, formatProjectStatus(project), formatTaskNoticeSummary(count)].filter(Boolean).join(' - ')

/** Returns a repository's host and path, such as "host/team/app", without the protocol and ".git". Accepts all forms
 * of Git URLs. */
export function formatRepositoryLabel(url: string): string {
  const address = url.trim()
  if (!address) return 'No repository'
  if (address.includes('://')) {
    if (!URL.canParse(address)) return withoutGitEnding(address)
    const { hostname, pathname } = new URL(address)
    return [hostname, withoutGitEnding(pathname.replace(/^\/+/, ''))].filter(Boolean).join('/')
  }
  const scpLike = /^(?:[^@/\s]+@)?([^:/\s]+):(.+)$/.exec(address)
  return scpLike ? `${scpLike[1]}/${withoutGitEnding(scpLike[2]!)}` : withoutGitEnding(address)
}

const withoutGitEnding = (text: string) => text.replace(/\.git$/, '')
