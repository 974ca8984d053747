import type { AgentRun, AgentTurnRuntimeState } from '@quillmere/domain/agent-turn'
import { createRoot } from 'solid-js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  agentTurnElapsedMs,
  buildAgentTurnProgressViewModel,
  deriveAgentTurnDisplayMode,
} from './turn-display.ts'
import { createAgentTurnRuntimeController } from './turn-runtime.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

const scope = { kind: 'task', entityId: 't' } as const
const agent = (agentId: string, status: AgentRun['status'] = 'running'): AgentRun => ({
  agentId,
  role: agentId === 'main' ? 'main' : 'subagent',
  agentPath: agentId === 'main' ? undefined : `/root/${agentId}`,
  status,
  startedAt: 1,
  updatedAt: 2,
})
const agents = (...ids: string[]) => Object.fromEntries(ids.map((id) => [id, agent(id)]))
const event = (sequence: number, more: Partial<AgentTurnRuntimeState> = {}): AgentTurnRuntimeState => ({
  scope,
  runId: 'first',
  phase: 'streaming_response',
  rootAgentId: 'main',
  agents: agents('main'),
  activities: [],
  sequence,
  startedAt: 100,
  updatedAt: 100 + sequence,
  ...more,
})
const second = { runId: 'second', startedAt: 200, updatedAt: 300 }
const open = () => createRoot(() => createAgentTurnRuntimeController())

test('the newest word of a run counts, whatever the order in which it comes', () => {
  const runtime = open()
  const activity = { id: 'a', agentId: 'main', method: 'm', message: 'Looking', at: 1 }
  runtime.applyEvent(event(3))
  runtime.applyEvent(event(5, { agents: agents('main', 'helper'), activities: [activity] }))
  const newest = runtime.stateFor('task', 't')!
  for (const late of [event(4), event(5, { phase: 'failed' }), event(9, { runId: 'old', startedAt: 50 })])
    runtime.applyEvent(late)
  expect(runtime.stateFor('task', 't')).toBe(newest)
  expect(Object.keys(newest.agents)).toEqual(['main', 'helper'])

  expect(newest.activities).toEqual([activity])
  runtime.applyEvent(event(0, second))
  expect(runtime.stateFor('task', 't')).toMatchObject({ runId: 'second', activities: [] })
  expect(Object.keys(runtime.stateFor('task', 't')!.agents)).toEqual(['main'])
  expect(runtime.stateFor('task', '')).toBeUndefined()
})

test('a finished turn goes after a moment, also when old news comes, but never a newer turn', () => {
  const runtime = open()
  const phase = () => runtime.stateFor('task', 't')?.phase
  runtime.applyEvent(event(1, { phase: 'completed' }))
  vi.advanceTimersByTime(1000)
  runtime.applyEvent(event(0))
  vi.advanceTimersByTime(1799)
  expect(phase()).toBe('completed')
  vi.advanceTimersByTime(1)
  expect(phase()).toBeUndefined()

  runtime.applyEvent(event(1, { phase: 'completed' }))
  vi.advanceTimersByTime(1000)
  runtime.applyEvent(event(1, second))
  vi.advanceTimersByTime(5000)
  expect(phase()).toBe('streaming_response')
  runtime.clearScope(scope)
  expect(phase()).toBeUndefined()
})

const stateOf = (phase: AgentTurnRuntimeState['phase'], ...agents: AgentRun[]): AgentTurnRuntimeState => ({
  ...event(1, { phase }),
  updatedAt: 150,
  agents: Object.fromEntries(agents.map((run) => [run.agentId, run])),
})

test.each<[string, AgentTurnRuntimeState['phase'], AgentRun['status'], AgentRun['status'][]]>([
  ['failed', 'failed', 'running', ['running']],
  ['stalled', 'stalled', 'completed', ['running']],
  ['finalizing', 'streaming_response', 'completed', ['running', 'completed']],
  ['stalled', 'streaming_response', 'stalled', ['running']],
  ['collaborating', 'streaming_response', 'waiting', ['running']],
  ['waiting', 'streaming_response', 'waiting', ['completed']],
  ['synthesizing', 'streaming_response', 'running', ['completed', 'failed']],
  ['starting', 'waiting_response', 'starting', []],
  ['working', 'streaming_response', 'running', []],
])('%s: phase %s, main agent %s, others %j', (mode, phase, root, others) => {
  const helpers = others.map((status, index) => agent(`helper-${index}`, status))
  expect(deriveAgentTurnDisplayMode(stateOf(phase, agent('main', root), ...helpers))).toBe(mode)
})

test('the view of a turn has its agents in order and a time that ends with it', () => {
  const state = stateOf('streaming_response', agent('b', 'failed'), agent('main'), agent('a'))
  const view = buildAgentTurnProgressViewModel(state)
  expect(view).toMatchObject({ active: true, collaboratorCount: 2, failedCollaboratorCount: 1 })
  expect([view.root.agentId, ...view.collaborators.map(({ agentId }) => agentId)]).toEqual(['main', 'a', 'b'])
  expect([agentTurnElapsedMs(state, 400), agentTurnElapsedMs({ ...state, phase: 'completed' }, 400)]).toEqual(
    [300, 50],
  )
  expect(() => buildAgentTurnProgressViewModel(stateOf('stalled'))).toThrow('missing its root agent')
})
