import type { AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import { expect, test, vi } from 'vitest'
import { createProgressBatcher } from './progress-batcher.ts'

test('news after a quiet moment comes at once, then together, and the end waits for nothing', () => {
  vi.useFakeTimers()
  const told: unknown[] = []
  const batcher = createProgressBatcher({
    pauseMs: 100,
    sendLine: ({ message }) => told.push(message),
    sendState: ({ sequence }) => told.push(sequence),
  })
  const state = (sequence: number, status = 'running') =>
    batcher.addState({ sequence, agents: { a: { status } } } as unknown as AgentTurnRuntimeState)
  const line = (message: string) => batcher.addLine({ taskId: 't', level: 'info', message })
  const next = () => told.splice(0)

  line('a')
  state(1)
  expect(next()).toEqual(['a', 1])
  state(2)
  line('b')
  state(3)
  line('c')
  expect(next()).toEqual([])
  vi.advanceTimersByTime(100)
  expect(next()).toEqual(['b', 'c', 3])
  state(4, 'completed')
  line('d')
  expect(next()).toEqual([4])
  batcher.flush()
  expect(next()).toEqual(['d'])
  vi.advanceTimersByTime(1000)
  expect(next()).toEqual([])
})
