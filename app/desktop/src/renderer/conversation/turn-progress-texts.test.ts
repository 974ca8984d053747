import type { AgentRun } from '@quillmere/domain/agent-turn'
import { expect, test } from 'vitest'
import {
  activityKind,
  agentDepth,
  agentDisplayName,
  formatActivityOffset,
  formatTimerDuration,
} from './turn-progress-texts.ts'

test('times of a turn', () => {
  const times = { 0: '00:00', 59999: '00:59', 61000: '01:01', 3600000: '01:00:00', [-5]: '00:00' }
  for (const [ms, text] of Object.entries(times)) expect(formatTimerDuration(Number(ms))).toBe(text)
  expect(formatActivityOffset(-1000)).toBe('+00:00')
})

test('collaborators are named and indented by their path', () => {
  const agent = (changes: Partial<AgentRun>) => ({ agentId: 'worker_alpha-x', ...changes }) as AgentRun
  const agents: [Partial<AgentRun>, string, number][] = [
    [{ agentPath: '/root/subagent-2' }, 'Subagent 2', 1],
    [{ agentPath: '/root/subagent-1/subagent-1' }, 'Subagent 1', 2],
    [{ parentAgentId: 'main' }, 'Worker alp', 1],
    [{}, 'Worker alp', 0],
  ]
  for (const [changes, name, depth] of agents)
    expect([agentDisplayName(agent(changes)), agentDepth(agent(changes))]).toEqual([name, depth])
})

test('activities by their method', () => {
  const kinds = {
    'item/commandExecution/outputDelta': 'command',
    'item/mcpToolCall/progress': 'tool',
    'turn/diff/updated': 'file',
    'turn/plan/updated': 'reasoning',
    'item/agentMessage/delta': 'response',
    'runtime/starting': 'lifecycle',
  }
  for (const [method, kind] of Object.entries(kinds)) expect(activityKind(method)).toBe(kind)
})
