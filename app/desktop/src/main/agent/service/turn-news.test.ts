import type { AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import { expect, test, vi } from 'vitest'
import { createTurnNews } from './turn-news.ts'

test('news after a quiet moment comes at once, then together, and the end waits for nothing', () => {
  vi.useFakeTimers()
  const told: unknown[] = []
  const news = createTurnNews({
    pauseMs: 100,
    tellLine: ({ message }) => told.push(message),
    tellState: ({ sequence }) => told.push(sequence),
  })
  const state = (sequence: number, status = 'running') =>
    news.addState({ sequence, agents: { a: { status } } } as unknown as AgentTurnRuntimeState)
  const line = (message: string) => news.addLine({ taskId: 't', level: 'info', message })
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
  news.flush()
  expect(next()).toEqual(['d'])
  vi.advanceTimersByTime(1000)
  expect(next()).toEqual([])
})
