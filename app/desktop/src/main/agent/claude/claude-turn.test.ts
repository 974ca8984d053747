import type { AgentProgressEvent, AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import { afterEach, expect, test, vi } from 'vitest'
import { ClaudeTurn } from './claude-turn.ts'

afterEach(() => void vi.useRealTimers())

const host = {
  label: 'Claude Code',
  taskId: 'task-1',
  threadId: 'one',
  isOwn: false,
  log: () => {},
  onSettled: () => {},
}

test('a program that complains without end gives a short reason and short lines', () => {
  const lines: AgentProgressEvent[] = []
  const turn = new ClaudeTurn(host, { onProgress: (event) => lines.push(event) })
  for (let n = 0; n < 5; n++) turn.handleErrorOutput('Something is wrong. '.repeat(5000))
  expect(turn.reportExit(1)).toMatch(/^Something is wrong\..{0,4000}$/)
  expect(Math.max(...lines.map(({ message }) => message.length))).toBeLessThan(5000)
  turn.cancel()
  return expect(turn.result).rejects.toThrow()
})

test('the turn has its id when the agent has the prompt', () => {
  const turn = new ClaudeTurn(host, {})
  turn.result.catch(() => {})
  expect(turn.agents()[0]?.turnId).toBeUndefined()
  turn.handleEvent({ type: 'system', subtype: 'init' })
  expect(turn.agents()[0]?.turnId).toBe(turn.turnId)
  turn.cancel()
})

test('a silent agent is reported, then counts as stalled until it speaks again', () => {
  vi.useFakeTimers()
  const lines: AgentProgressEvent[] = []
  const states: AgentTurnRuntimeState[] = []
  const turn = new ClaudeTurn(host, {
    onProgress: (event) => lines.push(event),
    onRuntimeEvent: (event) => states.push(event),
  })
  turn.result.catch(() => {})
  vi.advanceTimersByTime(15_000)
  turn.handleEvent({ type: 'stream_event' })
  vi.advanceTimersByTime(45_000)
  expect(lines.at(-1)).toMatchObject({
    level: 'info',
    message: 'Still waiting for Claude Code. No new progress for 45s; final timeout in about 555s.',
  })
  vi.advanceTimersByTime(555_000)
  expect(lines.find(({ level }) => level === 'error')?.message).toBe(
    'Claude Code has not reported progress for 600s. You can continue waiting or stop this turn. Last activity: claude:stream_event',
  )
  expect(states.at(-1)?.phase).toBe('stalled')
  turn.handleEvent({ type: 'assistant', message: { id: 'a', content: 'Here.' } })
  expect(states.at(-1)?.phase).toBe('streaming_response')
  turn.cancel()
})

test('of a message that broke off only what was whole stays', async () => {
  const turn = new ClaudeTurn(host, {})
  const hear = (event: object, more = {}) => turn.handleEvent({ type: 'stream_event', event, ...more })
  const say = (index: number, text: string) => {
    hear({ type: 'content_block_start', index, content_block: { type: 'text' } })
    hear({ type: 'content_block_delta', index, delta: { type: 'text_delta', text } })
    hear({ type: 'content_block_stop', index })
  }
  hear({ type: 'message_start', message: { id: 'a' } })
  say(0, 'One.')
  say(1, 'Half a')
  hear({ type: 'message_stop' }, { abandoned_blocks: { api_message_id: 'a', from_block_index: 1 } })
  hear({ type: 'message_start', message: { id: 'b' } })
  say(0, 'Whole.')
  turn.handleEvent({ type: 'result' })
  expect((await turn.result).finalMessage).toBe('One.\n\nWhole.')
})

test('a subscriber hears of the limit before it is reached, and when more begins to cost', () => {
  const told: unknown[] = []
  const turn = new ClaudeTurn(host, {
    onRuntimeEvent: (event) => told.push(event.activities.at(-1)?.message),
  })
  turn.result.catch(() => {})
  for (const rate_limit_info of [
    { status: 'allowed', rateLimitType: 'five_hour' },
    { status: 'allowed_warning', rateLimitType: 'five_hour', utilization: 0.93 },
    { status: 'allowed', rateLimitType: 'five_hour', overageInUse: true },
  ])
    turn.handleEvent({ type: 'rate_limit_event', rate_limit_info })
  expect(told.slice(-2)).toEqual([
    '93% of the five-hour limit of your Claude subscription is used.',
    'The limit of your Claude subscription is used up: what Claude does now costs extra.',
  ])
  turn.cancel()
})
