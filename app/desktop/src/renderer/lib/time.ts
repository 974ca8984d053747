/** Returns a duration that the main process or the cloud has sent, in whole milliseconds, or `undefined` if it is
 * invalid. Never returns 0, because a stored message with a duration of 0 would be rejected when it is read again. */
export const normalizeMessageDurationMs = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value > 0
    ? Math.max(1, Math.round(value))
    : undefined

/** The current time in milliseconds. Unlike `Date.now()`, it stands still while the computer sleeps. */
export const awakeNow = (): number => performance.timeOrigin + performance.now()

export const padDatePart = (value: number): string => String(value).padStart(2, '0')

/** Returns a date and time in the user's time zone, as "2026-03-07 09:05:00". A text that is not a date is returned
 * unchanged. */
export function formatDateTime(value: string): string {
  const date = new Date(value)
  if (Number.isNaN(date.getTime())) return value
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(padDatePart).join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(padDatePart).join(':')
  return `${day} ${time}`
}

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS

/** Returns the time that has passed since a date in whole minutes, hours or days: "5 minutes ago". A text that is not
 * a date is returned unchanged. */
export function formatRelativeTime(value: string, now = Date.now(), locale = 'en-US'): string {
  const elapsed = now - Date.parse(value)
  if (Number.isNaN(elapsed)) return value
  const distance = Math.abs(elapsed)
  const [unit, length] =
    distance < HOUR_MS
      ? (['minute', MINUTE_MS] as const)
      : distance < DAY_MS
        ? (['hour', HOUR_MS] as const)
        : (['day', DAY_MS] as const)
  const amount = Math.max(1, Math.floor(distance / length))
  // The cloud's clock may be slightly ahead of this machine's. Show a record that has just been created as "0 minutes
  // ago" and not as from the future.
  return relativeTime(locale).format(elapsed > -MINUTE_MS ? -amount : amount, unit)
}

const formatters = new Map<string, Intl.RelativeTimeFormat>()

/** Returns a cached formatter. Creating one takes longer than using it a thousand times, and every card of a list
 * needs one. */
function relativeTime(locale: string): Intl.RelativeTimeFormat {
  const formatter = formatters.get(locale) ?? new Intl.RelativeTimeFormat(locale, { numeric: 'always' })
  formatters.set(locale, formatter)
  return formatter
}

interface ResponseDuration {
  unit: 'seconds' | 'minutes'
  value: number
}

/** Returns a response time for display: in whole seconds below a minute, otherwise in minutes with one decimal. */
export function responseDurationDisplay(value: unknown): ResponseDuration | undefined {
  const ms = normalizeMessageDurationMs(value)
  if (ms === undefined) return undefined
  const seconds = Math.max(1, Math.round(ms / 1000))
  if (seconds < 60) return { unit: 'seconds', value: seconds }
  return { unit: 'minutes', value: Math.max(1, Math.round(ms / 6000) / 10) }
}
