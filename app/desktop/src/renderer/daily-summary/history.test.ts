import { beforeEach, expect, test, vi } from 'vitest'
import { readDailySummaryHistory, writeDailySummaryHistory } from './history.ts'
import type { DailySummaryHistoryItem } from './records.ts'

const KEY = 'quillmere.dailySummary.history.v4'
const stored = new Map<string, string>()
let room = Number.POSITIVE_INFINITY

beforeEach(() => {
  stored.clear()
  room = Number.POSITIVE_INFINITY
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
    setItem(key: string, value: string) {
      if (value.length > room) throw new Error('The quota has been exceeded.')
      stored.set(key, value)
    },
  })
})

const summary = (itemId: string, minute: number) =>
  ({
    ...{ schemaVersion: 4, view: 'project', id: `${itemId}${minute}`, itemId, startIso: '', endIso: '' },
    ...{ rangeLabel: '', generatedAt: new Date(minute * 60_000).toISOString(), model: '', thinkingLevel: '' },
    ...{ headline: '', body: '', stats: {}, completed: [], risks: [], next: [], workItems: [] },
    analytics: {
      ...{ totals: {}, changeTypes: {}, activity: [], codeContributions: [] },
      ...{ moduleProgress: [], memberDynamics: [] },
    },
  }) as unknown as DailySummaryHistoryItem
const ids = (items: DailySummaryHistoryItem[]) => items.map(({ id }) => id)

test('each project keeps its seven newest summaries', () => {
  const many = [3, 1, 8, 2, 5, 4, 7, 6].map((minute) => summary('a', minute))
  writeDailySummaryHistory([...many, summary('b', 0)])
  expect(ids(readDailySummaryHistory())).toEqual(['a8', 'a7', 'a6', 'a5', 'a4', 'a3', 'a2', 'b0'])
})

test('a full storage takes a new summary in place of the oldest; one that takes nothing loses none on the page', () => {
  const all = [summary('a', 3), summary('b', 2), summary('a', 1)]
  room = JSON.stringify(all).length - 1
  expect(ids(writeDailySummaryHistory(all))).toEqual(['a3', 'b2'])
  expect(ids(readDailySummaryHistory())).toEqual(['a3', 'b2'])
  room = 0
  expect(writeDailySummaryHistory(all)).toHaveLength(3)
})

test('only whole summaries of this format are read, and those of older ones are removed', () => {
  const whole = summary('a', 1)
  const broken = [
    null,
    { ...whole, schemaVersion: 3 },
    { ...whole, view: 'member' },
    { ...whole, memberSummaries: null },
    { ...whole, analytics: { ...whole.analytics, activity: undefined } },
  ]
  stored.set('quillmere.dailySummary.history.v2', '[]')
  stored.set(KEY, JSON.stringify([...broken, whole]))
  expect(ids(readDailySummaryHistory())).toEqual(['a1'])
  expect([...stored.keys()]).toEqual([KEY])
  stored.set(KEY, '{"a":')
  expect(readDailySummaryHistory()).toEqual([])
})
