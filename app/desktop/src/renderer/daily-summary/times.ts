import { padDatePart } from '../lib/time.ts'
import type { DailySummaryRange } from './records.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/** Number of days that the figures of each summary cover. */
export const ANALYTICS_DAYS = 7

/** True if the time lies in the range, including both ends. False for invalid times. */
export function isWithinRange(iso: string | undefined, { startIso, endIso }: DailySummaryRange): boolean {
  const time = Date.parse(iso ?? '')
  return time >= Date.parse(startIso) && time <= Date.parse(endIso)
}

/** Returns the seven days up to the end of a range. */
export function createAnalyticsRange(endIso: string): DailySummaryRange {
  const end = Date.parse(endIso) || Date.now()
  const start = end - ANALYTICS_DAYS * DAY_MS
  return {
    startIso: new Date(start).toISOString(),
    endIso: new Date(end).toISOString(),
    label: `${ANALYTICS_DAYS} days`,
  }
}

/** Extends the range so that it also covers the seven days of the figures. */
export function extendRangeForAnalytics(range: DailySummaryRange): DailySummaryRange {
  const needed = Date.parse(range.endIso) - ANALYTICS_DAYS * DAY_MS
  return needed < Date.parse(range.startIso) ? { ...range, startIso: new Date(needed).toISOString() } : range
}

/** Compares times for sorting: newest first, invalid times last. */
export const compareNewest = (left: string | undefined, right: string | undefined): number =>
  timeOf(right) - timeOf(left) || 0

const timeOf = (iso: string | undefined) => {
  const time = Date.parse(iso ?? '')
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time
}

/** Returns the latest time, or an empty string if there is none. */
export const latestTimestamp = (times: readonly (string | undefined)[]): string =>
  times.reduce<string>((latest, time) => (time && compareNewest(time, latest) < 0 ? time : latest), '')

// Range selection

/** Returns the last `days` days. The end is rounded up to the next full minute, because the input has no seconds and
 * the latest commits should be included. */
export const createRelativeTimeRange = (
  days: number,
  end = new Date(Math.ceil(Date.now() / 60_000) * 60_000),
): DailySummaryRange => createTimeRange(new Date(end.getTime() - days * DAY_MS), end)

/** Returns `undefined` unless both inputs are valid times and the start is before the end. */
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

/** Converts a time to the local value of a `datetime-local` input, without seconds. */
export function toDatetimeLocalInput(iso: string): string {
  const date = new Date(iso)
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(padDatePart).join('-')
  return `${day}T${padDatePart(date.getHours())}:${padDatePart(date.getMinutes())}`
}

// Display formats of times. They follow the system's settings, not the language of the page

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

/** Label for one day of the trend chart. Such a day can start at any hour, so the label is the date in its middle. */
export function formatActivityDay({ startIso, endIso }: { startIso: string; endIso: string }): string {
  const middle = (Date.parse(startIso) + Date.parse(endIso)) / 2
  return Number.isNaN(middle) ? startIso : day.format(middle)
}
