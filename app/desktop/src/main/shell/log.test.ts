import { readFileSync, statSync } from 'node:fs'
import { expect, test } from 'vitest'
import {
  dailyLogPath,
  flushMainPerfCounters,
  logMainEvent,
  recordMainPerfCounter,
  safeLogSummary,
} from './log.ts'
import { rememberRedactionSecret } from './redaction.ts'
import { useThrowAwayHome } from './testing/home.ts'

useThrowAwayHome()

const written = () => {
  const lines = readFileSync(dailyLogPath('quillmere'), 'utf8').trimEnd().split('\n')
  return lines.map((line) => JSON.parse(line))
}

test('a record is one line of an owner-only file, its parts in order', () => {
  logMainEvent('info', 'a.b', 'first')
  logMainEvent('warn', 'a.b', 'second', null)
  const [first, second] = written()
  expect(Object.keys(first)).toEqual(['ts', 'level', 'scope', 'event'])
  expect(second).toMatchObject({ level: 'warn', event: 'second', details: null })
  if (process.platform !== 'win32') expect(statSync(dailyLogPath('quillmere')).mode & 0o777).toBe(0o600)
})

test('no secret reaches the file, wherever it stands', () => {
  const key = `sk-${'a1B2'.repeat(5)}`
  const session = 'plain-session-token'
  rememberRedactionSecret(session)
  const nested = { deep: [{ text: `use ${key} or ${session}` }] }
  logMainEvent('info', key, key, {
    [key]: 1,
    authToken: 'plain',
    nested,
    url: 'https://me:pw@host/x',
    error: Object.assign(new Error(`no ${key}`), { name: key }),
    // The key is where the log cuts the text. Secrets must be removed before that, because half a key is not
    // recognised.
    long: `${'x'.repeat(3990)} ${key}`,
  })
  const text = readFileSync(dailyLogPath('quillmere'), 'utf8')
  expect(text).not.toContain('a1B2')
  expect(text).not.toMatch(/plain|pw@/)
})

test('large, deep and odd values are cut down', () => {
  const circle: Record<string, unknown> = { big: 5n, run: () => {}, nothing: Number.NaN }
  circle.self = circle
  const keys = Object.fromEntries(Array.from({ length: 45 }, (_, index) => [`k${index}`, index]))
  logMainEvent('info', 's', 'e', {
    circle,
    keys,
    list: Array.from({ length: 25 }, () => 1),
    text: 'x'.repeat(5000),
    deep: { 2: { 3: { 4: { 5: { 6: [1, 2] } } } } },
  })
  const { details } = written()[0]
  expect(details.circle).toEqual({ big: '5', run: '[function]', nothing: null, self: '[Circular]' })
  expect(details.keys).toMatchObject({ k39: 39, __truncatedKeys: 5 })
  expect(details.list.slice(19)).toEqual([1, '[5 more items]'])
  expect(details.text).toHaveLength(4000)
  expect(details.deep[2][3][4][5][6]).toBe('[Array(2)]')
  expect(safeLogSummary({ 1: { 2: { 3: { 4: {} } } } })).toBe('{"1":{"2":{"3":{"4":"[Object]"}}}}')
  expect(safeLogSummary('x'.repeat(2000))).toHaveLength(800)
  expect(safeLogSummary(undefined)).toBe('')
})

test('counters are summed into one record and start again', () => {
  recordMainPerfCounter('a.sent')
  recordMainPerfCounter('a.sent', 4)
  for (const amount of [0, -1, Number.NaN]) recordMainPerfCounter('b', amount)
  flushMainPerfCounters('app_quit')
  flushMainPerfCounters()
  expect(written()).toHaveLength(1)
  expect(written()[0].details).toMatchObject({ reason: 'app_quit', counters: { 'a.sent': 5 } })
})
