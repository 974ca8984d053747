import { padDatePart } from '../lib/time.ts'
import type { DailySummaryRange } from './records.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/** The figures of every summary cover this many days. */
export const ANALYTICS_DAYS = 7

/** Both ends belong to a range. A time that is no date lies in none. */
export function isWithinRange(iso: string | undefined, { startIso, endIso }: DailySummaryRange): boolean {
  const time = Date.parse(iso ?? '')
  return time >= Date.parse(startIso) && time <= Date.parse(endIso)
}

/** The seven days that end with a range. */
export function createAnalyticsRange(endIso: string): DailySummaryRange {
  const end = Date.parse(endIso) || Date.now()
  const start = end - ANALYTICS_DAYS * DAY_MS
  return {
    startIso: new Date(start).toISOString(),
    endIso: new Date(end).toISOString(),
    label: `${ANALYTICS_DAYS} days`,
  }
}

/** Long enough for the range and for the figures. */
export function extendRangeForAnalytics(range: DailySummaryRange): DailySummaryRange {
  const needed = Date.parse(range.endIso) - ANALYTICS_DAYS * DAY_MS
  return needed < Date.parse(range.startIso) ? { ...range, startIso: new Date(needed).toISOString() } : range
}

/** The newest first, and last what has no readable time. */
export const compareNewest = (left: string | undefined, right: string | undefined): number =>
  timeOf(right) - timeOf(left) || 0

const timeOf = (iso: string | undefined) => {
  const time = Date.parse(iso ?? '')
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time
}

/** Empty when there is none. */
export const latestTimestamp = (times: readonly (string | undefined)[]): string =>
  times.reduce<string>((latest, time) => (time && compareNewest(time, latest) < 0 ? time : latest), '')

// What the user chooses a range with

/** To the end of this minute: an input holds no seconds, and what was committed a moment ago counts. */
export const createRelativeTimeRange = (
  days: number,
  end = new Date(Math.ceil(Date.now() / 60_000) * 60_000),
): DailySummaryRange => createTimeRange(new Date(end.getTime() - days * DAY_MS), end)

/** Nothing unless both inputs hold a time and the first is the earlier one. */
export function createRangeFromInputs(startText: string, endText: string): DailySummaryRange | undefined {
  const start = new Date(startText)
  const end = new Date(endText)
  return start < end ? createTimeRange(start, end) : undefined
}

const createTimeRange = (start: Date, end: Date): DailySummaryRange => ({
  startIso: start.toISOString(),
  endIso: end.toISOString(),
  label: `${moment.format(start)} - ${moment.format(end)}`,
})

/** The local time as a date-and-time input holds it, to the minute. */
export function toDatetimeLocalInput(iso: string): string {
  const date = new Date(iso)
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(padDatePart).join('-')
  return `${day}T${padDatePart(date.getHours())}:${padDatePart(date.getMinutes())}`
}

// How times are shown: as the system writes them, whatever the language of the page

const moment = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
})
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })

const format = (formatter: Intl.DateTimeFormat, iso: string) =>
  Number.isNaN(Date.parse(iso)) ? iso : formatter.format(new Date(iso))

export const formatGeneratedAt = (iso: string): string => format(moment, iso)
export const formatLatestActivity = (iso: string): string => format(moment, iso) || '-'
export const formatActivityLabel = (iso: string): string => format(day, iso)

/** A day of the trend begins at any hour. It is called after the date that holds most of it. */
export function formatActivityDay({ startIso, endIso }: { startIso: string; endIso: string }): string {
  const middle = (Date.parse(startIso) + Date.parse(endIso)) / 2
  return Number.isNaN(middle) ? startIso : day.format(middle)
}
