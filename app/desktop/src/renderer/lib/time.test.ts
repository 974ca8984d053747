import { expect, test } from 'vitest'
import { formatDateTime, formatRelativeTime, responseDurationDisplay } from './time.ts'

const now = Date.parse('2026-03-07T12:00:00Z')
const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE

test.each([
  [30 * SECOND, '1 minute ago'],
  [-30 * SECOND, '1 minute ago'],
  [59 * MINUTE + 59 * SECOND, '59 minutes ago'],
  [HOUR, '1 hour ago'],
  [47 * HOUR, '1 day ago'],
  [-10 * MINUTE, 'in 10 minutes'],
])('a time %i ms back is "%s"', (elapsed, text) => {
  expect(formatRelativeTime(new Date(now - elapsed).toISOString(), now)).toBe(text)
})

test('a time is told in the language of the page, and a text that is none stays', () => {
  expect(formatRelativeTime('2026-03-06T12:00:00Z', now, 'zh-CN')).toBe('1天前')
  expect(formatRelativeTime('soon', now)).toBe('soon')
  expect(formatDateTime('soon')).toBe('soon')
  expect(formatDateTime('2026-03-07T09:05:00')).toBe('2026-03-07 09:05:00')
})

test.each([
  [400, { unit: 'seconds', value: 1 }],
  [59_400, { unit: 'seconds', value: 59 }],
  [59_600, { unit: 'minutes', value: 1 }],
  [90_000, { unit: 'minutes', value: 1.5 }],
  [0, undefined],
  ['1500', undefined],
])('an answer after %s ms took %o', (ms, display) => {
  expect(responseDurationDisplay(ms)).toEqual(display)
})
