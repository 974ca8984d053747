import { createRoot } from 'solid-js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAgentStreamController } from './assistant-stream.ts'
import { createCodexProgressController } from './progress-lines.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run, 16))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const inPage = <T>(create: () => T) =>
  createRoot((dispose) => {
    const controller = create()
    return Object.assign(controller as T & { dispose: () => void }, { dispose })
  })

test('pieces of an answer are handed on once they pause, or when asked for', () => {
  const got: string[] = []
  const stream = inPage(() =>
    createAgentStreamController({
      flushDelayMs: 120,
      appendAssistantDelta: (taskId, text, offset) => got.push(`${taskId} ${offset}: ${text}`),
    }),
  )
  stream.scheduleDelta('a', 'one ', 7)
  vi.advanceTimersByTime(100)
  stream.scheduleDelta('a', 'two', 11)
  stream.scheduleDelta('b', 'other', 0)
  vi.advanceTimersByTime(100)
  expect(got).toEqual([])
  stream.flush('b')
  vi.advanceTimersByTime(100)
  expect(got).toEqual(['b 0: other', 'a 7: one two'])
  // The piece between these two is missing.
  stream.scheduleDelta('a', 'three', 14)
  stream.scheduleDelta('a', 'five', 25)
  expect(got.at(-1)).toBe('a 14: three')
  stream.dispose()
  vi.runAllTimers()
  expect(got).toHaveLength(3)
})

function progressOf(running = true) {
  const turn = { running }
  const progress = inPage(() =>
    createCodexProgressController({
      hideDelayMs: 1000,
      isTaskRunning: () => turn.running,
    }),
  )
  const seen = () => {
    const record = progress.progressForTask('t')
    return record && [record.status, record.text]
  }
  return { turn, progress, seen }
}

test('a turn goes from its start through its newest line to its end, and then away', () => {
  const { turn, progress, seen } = progressOf()
  progress.begin('t', 'Connecting')
  expect(seen()).toEqual(['starting', 'Connecting'])
  progress.update('t', 'info', 'Started', 'thread')
  expect(seen()).toEqual(['starting', 'Started'])
  progress.update('t', 'success', 'Done')
  expect(seen()).toEqual(['success', 'Done'])
  expect(progress.progressForTask('t')).toMatchObject({ threadId: 'thread' })
  progress.scheduleClear('t', 3000)
  turn.running = false
  progress.update('t', 'info', 'late')
  vi.advanceTimersByTime(3000)
  expect([seen(), vi.getTimerCount()]).toEqual([undefined, 0])
})

test('a next turn within the time that the last one is shown stays', () => {
  const { progress, seen } = progressOf()
  progress.update('t', 'error', 'Failed', undefined, true)
  expect(seen()).toEqual(['error', 'Failed'])
  progress.scheduleClear('t')
  progress.begin('t', 'Again')
  vi.advanceTimersByTime(2000)
  expect(seen()).toEqual(['starting', 'Again'])
  progress.dispose()
  expect(vi.getTimerCount()).toBe(0)
})

test('an error that is not the end counts only while the turn runs', () => {
  const { turn, progress, seen } = progressOf(false)
  progress.update('t', 'error', 'Reconnecting')
  expect(seen()).toBeUndefined()
  turn.running = true
  progress.update('t', 'error', 'Reconnecting')
  expect(seen()).toEqual(['working', 'Reconnecting'])
})
