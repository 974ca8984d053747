import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Alarms } from './alarms.ts'

beforeEach(() => void vi.useFakeTimers({ now: 1000 }))
afterEach(() => void vi.useRealTimers())

const job = (id: string, recurring: boolean) => ({ id, humanSchedule: 'Soon', recurring, nextFireAt: 2000 })

test.each([
  ['a wake-up', [{ scheduledFor: 2000 }], [true, false]],
  ['one that was taken back', [{ scheduledFor: 2000 }, { scheduledFor: 0 }], [false, false]],
  ['a job that runs once', [job('a', false)], [true, false]],
  ['one that comes again', [job('a', true)], [true, true]],
  ['a deleted one', [job('a', true), { id: 'a' }], [false, false]],
  ['what other tools answer', [{ id: 'a' }, { stdout: '' }], [false, false]],
])('%s', (_, results, expected) => {
  const alarms = new Alarms()
  for (const result of results) alarms.update(result)
  const before = alarms.hasPending
  vi.setSystemTime(3000)
  expect([before, alarms.hasPending]).toEqual(expected)
})
