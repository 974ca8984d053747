import { expect, test } from 'vitest'
import { formatActivityDay, formatActivityLabel } from './times.ts'

test.each([
  ['in the evening, today', '2027-01-01T23:41', '2027-01-01T12:00'],
  ['in the morning, yesterday', '2027-01-01T09:00', '2026-12-31T12:00'],
])('the last day of the trend is %s', (_, end, named) => {
  const startIso = new Date(Date.parse(end) - 86_400_000).toISOString()
  const endIso = new Date(end).toISOString()
  expect(formatActivityDay({ startIso, endIso })).toBe(formatActivityLabel(new Date(named).toISOString()))
})
