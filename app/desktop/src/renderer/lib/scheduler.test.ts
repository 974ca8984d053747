import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cancelRendererTask, cancelRendererTasks, scheduleRendererTask } from './scheduler.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run, 16))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
})
afterEach(() => {
  cancelRendererTasks()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const ran: string[] = []
const file = (key: string, name = key, delayMs?: number, runWhen?: 'frame' | 'idle') =>
  scheduleRendererTask({ key, delayMs, runWhen, task: () => ran.push(name) })
beforeEach(() => {
  ran.length = 0
})

test('of many jobs under one key only the last runs, once, after its delay and then in its turn', () => {
  for (let index = 0; index < 5; index++) file('a', `a${index}`, 50, 'frame')
  file('b', 'b', 120, 'idle')
  vi.advanceTimersByTime(49)
  expect(ran).toEqual([])
  vi.advanceTimersByTime(1200)
  expect(ran).toEqual(['a4', 'b'])
})

test('cancelling a family of keys leaves the others alone', () => {
  for (const key of ['task:git:1', 'task:cloud:1', 'git:1', 'other']) file(key)
  cancelRendererTasks('task:')
  cancelRendererTask('other')
  vi.runAllTimers()
  expect(ran).toEqual(['git:1'])
})

test('a job may file the next one under its own key, also when it fails', () => {
  scheduleRendererTask({
    key: 'a',
    task: () => {
      file('a', 'next')
      throw new Error('failed')
    },
  })
  expect(() => vi.advanceTimersToNextTimer()).toThrow('failed')
  vi.runAllTimers()
  expect(ran).toEqual(['next'])
})
