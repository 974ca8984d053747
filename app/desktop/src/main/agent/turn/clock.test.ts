import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startTurnClock, type TurnClock, type TurnIdleTime } from './clock.ts'

let clock: TurnClock
let seen: string[]
const note = (name: string) => (idleTime: TurnIdleTime) =>
  void seen.push(`${name} ${idleTime.idleSeconds}/${idleTime.remainingSeconds}`)

beforeEach(() => {
  vi.useFakeTimers()
  seen = []
  clock = startTurnClock({
    reason: 'turn created',
    onWait: note('wait'),
    onStalled: note('stalled'),
    onWake: () => void seen.push('wake'),
  })
})
afterEach(() => {
  clock.stop()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('a notice comes every half minute, whatever the agent does', async () => {
  await vi.advanceTimersByTimeAsync(20_000)
  clock.active('delta')
  await vi.advanceTimersByTimeAsync(40_000)
  expect(seen).toEqual(['wait 10/590', 'wait 40/560'])
  expect(clock.lastActivityReason).toBe('delta')
})

test('a silence of ten minutes is reported once, the next one again', async () => {
  const stalls = () => seen.filter((line) => line.startsWith('stalled'))
  await vi.advanceTimersByTimeAsync(900_000)
  expect(stalls()).toEqual(['stalled 600/0'])
  expect(seen.at(-1)).toBe('wait 900/0')
  clock.active('back')
  await vi.advanceTimersByTimeAsync(600_000)
  expect(stalls()).toHaveLength(2)
})

test('the time that the computer slept is no silence', async () => {
  await vi.advanceTimersByTimeAsync(20_000)
  vi.setSystemTime(Date.now() + 1_200_000)
  await vi.advanceTimersByTimeAsync(25_000)
  expect(seen).toEqual(['wake'])
  expect(clock.lastActivityReason).toBe('wake after sleep:turn created')
  vi.setSystemTime(Date.now() + 1_200_000)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(clock.lastActivityReason).toBe('wake after sleep:turn created')
})
