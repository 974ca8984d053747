import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAssistantDeltaBatcher } from './delta-batcher.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('pieces of one thread leave together, a window after the first; the rest goes at the end', () => {
  const sent: string[] = []
  const batcher = createAssistantDeltaBatcher({
    flushDelayMs: 120,
    send: ({ threadId, delta }) => sent.push(`${threadId}:${delta}`),
  })
  const piece = (delta: string, threadId?: string) => batcher.schedule({ taskId: 't', threadId, delta })
  piece('a', '1')
  vi.advanceTimersByTime(60)
  piece('x', '2')
  piece('b', '1')
  piece('')
  vi.advanceTimersByTime(59)
  expect(sent).toEqual([])
  vi.advanceTimersByTime(1)
  expect(sent).toEqual(['1:ab'])
  piece('c', '1')
  batcher.flushAll()
  expect(sent).toEqual(['1:ab', '2:x', '1:c'])
})
