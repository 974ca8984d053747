import { logRendererEvent, messageOf } from '../lib/log.ts'
import type { DailySummaryAnalytics, DailySummaryHistoryItem } from './records.ts'
import { compareNewest } from './times.ts'

/** Name under which the summaries of all projects are saved in the browser's local storage. */

const DAILY_SUMMARY_HISTORY_STORAGE_KEY = 'quillmere.dailySummary.history.v4'
/** Names under which earlier versions saved summaries. Their formats can no longer be read, so they are deleted. */
const LEGACY_DAILY_SUMMARY_HISTORY_STORAGE_KEYS = [1, 2, 3].map(
  (version) => `quillmere.dailySummary.history.v${version}`,
)
/** Maximum number of saved summaries for each project. When there are more, the oldest is deleted. */
const DAILY_SUMMARY_HISTORY_LIMIT = 7

const getDailySummaryStorage = (): Storage | undefined =>
  typeof localStorage === 'undefined' ? undefined : localStorage

export function readDailySummaryHistory(): DailySummaryHistoryItem[] {
  try {
    const storage = getDailySummaryStorage()
    for (const key of LEGACY_DAILY_SUMMARY_HISTORY_STORAGE_KEYS) storage?.removeItem(key)
    const stored: unknown = JSON.parse(storage?.getItem(DAILY_SUMMARY_HISTORY_STORAGE_KEY) || '[]')
    return Array.isArray(stored) ? trimDailySummaryHistory(stored.filter(isDailySummaryHistoryItem)) : []
  } catch {
    return []
  }
}

/** Saves the summaries and returns those that were saved. If the storage is full, the oldest ones are left out. If
 * nothing can be saved, returns all summaries, so that the page can show them until it is closed. */
export function writeDailySummaryHistory(
  items: readonly DailySummaryHistoryItem[],
): DailySummaryHistoryItem[] {
  const trimmed = trimDailySummaryHistory(items)
  let refusal: unknown
  for (let kept = trimmed; kept.length; kept = kept.slice(0, -1)) {
    try {
      getDailySummaryStorage()?.setItem(DAILY_SUMMARY_HISTORY_STORAGE_KEY, JSON.stringify(kept))
      return kept
    } catch (error) {
      refusal = error
    }
  }
  logRendererEvent('warn', 'daily_summary', 'history_write_failed', { message: messageOf(refusal) })
  return trimmed
}

/** Sorts the summaries with the newest first, and leaves out the oldest if a project has too many. */
function trimDailySummaryHistory(items: readonly DailySummaryHistoryItem[]): DailySummaryHistoryItem[] {
  const counts = new Map<string, number>()
  return items.toSorted(compareDailySummaryHistoryItemsDesc).filter(({ view, itemId }) => {
    const key = `${view}:${itemId}`
    const count = (counts.get(key) ?? 0) + 1
    counts.set(key, count)
    return count <= DAILY_SUMMARY_HISTORY_LIMIT
  })
}

const compareDailySummaryHistoryItemsDesc = (left: DailySummaryHistoryItem, right: DailySummaryHistoryItem) =>
  compareNewest(left.generatedAt, right.generatedAt)

const TEXT_FIELDS = [
  'id',
  'itemId',
  'startIso',
  'endIso',
  'rangeLabel',
  'generatedAt',
  'model',
  'thinkingLevel',
  'headline',
  'body',
] satisfies (keyof DailySummaryHistoryItem)[]

function isDailySummaryHistoryItem(value: unknown): value is DailySummaryHistoryItem {
  if (typeof value !== 'object' || value === null) return false
  const item = value as Partial<DailySummaryHistoryItem>
  return (
    item.schemaVersion === 4 &&
    item.view === 'project' &&
    TEXT_FIELDS.every((field) => typeof item[field] === 'string') &&
    Boolean(item.stats) &&
    [item.completed, item.risks, item.next, item.workItems].every(Array.isArray) &&
    isDailySummaryAnalytics(item.analytics) &&
    (item.memberSummaries === undefined || Array.isArray(item.memberSummaries))
  )
}

function isDailySummaryAnalytics(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  const { totals, changeTypes, activity, codeContributions, moduleProgress, memberDynamics } =
    value as Partial<DailySummaryAnalytics>
  return (
    Boolean(totals && changeTypes) &&
    [activity, codeContributions, moduleProgress, memberDynamics].every(Array.isArray)
  )
}
