import type { AgentTurnRuntimeEvent } from '@quillmere/domain/agent-turn'
import { expect, test, vi } from 'vitest'
import { createTurnNews } from './turn-news.ts'

test('news after a quiet moment comes at once, then together, and the end waits for nothing', () => {
  vi.useFakeTimers()
  const told: unknown[] = []
  const news = createTurnNews<string>({
    pauseMs: 100,
    tellLine: (line) => told.push(line),
    tellState: ({ sequence }) => told.push(sequence),
  })
  const state = (sequence: number, status = 'running') =>
    news.addState({ sequence, agents: [{ status }] } as AgentTurnRuntimeEvent)
  const next = () => told.splice(0)

  news.addLine('a')
  state(1)
  expect(next()).toEqual(['a', 1])
  state(2)
  news.addLine('b')
  state(3)
  news.addLine('c')
  expect(next()).toEqual([])
  vi.advanceTimersByTime(100)
  expect(next()).toEqual(['b', 'c', 3])
  state(4, 'completed')
  news.addLine('d')
  expect(next()).toEqual([4])
  news.flush()
  expect(next()).toEqual(['d'])
  vi.advanceTimersByTime(1000)
  expect(next()).toEqual([])
})
