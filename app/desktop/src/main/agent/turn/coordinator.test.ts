import { describe, expect, test } from 'vitest'
import { normalizeCodexAgentTurnNotification } from './codex-notification.ts'
import { AgentTurnCoordinator } from './coordinator.ts'

const begin = () =>
  new AgentTurnCoordinator({
    scope: { kind: 'task', entityId: 'task' },
    runId: 'run',
    rootThreadId: 'root',
    startedAt: 0,
  })
const call = (coordinator: AgentTurnCoordinator, method: string, item: object, threadId = 'root', at = 1) =>
  coordinator.handleNotification(
    normalizeCodexAgentTurnNotification({ method, params: { threadId, item }, at }),
  )
const spawn = (...receiverThreadIds: string[]) => ({
  type: 'collabAgentToolCall',
  tool: 'spawnAgent',
  status: 'completed',
  receiverThreadIds,
})
const own = (coordinator: AgentTurnCoordinator, method: string, threadId = 'root', at = 2, error?: string) =>
  coordinator.handleNotification({ method, threadId, at, error })

test('the first event shows an agent that starts; a turn without a thread has a main agent too', () => {
  expect(begin().startEvent()).toMatchObject({
    sequence: 1,
    phase: 'starting_runtime',
    agents: { root: { agentId: 'root', role: 'main', status: 'starting' } },
    activities: [{ id: 'run:activity:0', method: 'runtime/starting', message: 'Starting agent runtime' }],
  })
  const threadless = new AgentTurnCoordinator({ scope: { kind: 'wiki', entityId: 'p' }, runId: 'r' })
  expect(threadless.snapshot().rootAgentId).toBe('main')
  expect(threadless.handleNotification({ method: 'turn/completed' }).terminalOutcome).toBe('completed')
})

test('threads that nobody has introduced change nothing', () => {
  const coordinator = begin()
  const before = coordinator.snapshot()
  expect(own(coordinator, 'turn/completed', 'stranger')).toEqual({
    isRoot: false,
  })
  call(coordinator, 'item/started', { ...spawn('stranger'), tool: 'wait' })
  expect(coordinator.snapshot().agents).toEqual({
    root: expect.objectContaining({ status: 'running' }),
  })
  expect(before.sequence).toBe(0)
})

test('collaborators are found by both of their notifications and named by who started them', () => {
  const coordinator = begin()
  call(coordinator, 'item/completed', spawn('a', 'b'))
  call(coordinator, 'item/completed', { ...spawn('c'), senderThreadId: 'a' })
  call(coordinator, 'item/completed', {
    type: 'subAgentActivity',
    kind: 'started',
    agentThreadId: 'd',
    agentPath: '/root/look',
  })
  const { agents } = coordinator.snapshot()
  expect(Object.values(agents).map(({ agentPath, status }) => [agentPath, status])).toEqual([
    [undefined, 'running'],
    ['/root/subagent-1', 'running'],
    ['/root/subagent-2', 'starting'],
    ['/root/subagent-1/subagent-1', 'starting'],
    ['/root/look', 'starting'],
  ])
  const renamed = call(coordinator, 'item/started', {
    type: 'subAgentActivity',
    agentThreadId: 'a',
    agentPath: '/root/first',
  })
  expect(renamed.event?.agents.a?.agentPath).toBe('/root/first')
})

test.each([
  [{ tool: 'wait', status: 'inProgress' }, 'running'],
  [{ tool: 'wait', status: 'completed' }, 'completed'],
  [{ tool: 'closeAgent', status: 'completed' }, 'cancelled'],
  [{ tool: 'wait', agentsStates: { a: { status: 'Pending_Init' } } }, 'starting'],
  [{ tool: 'wait', agentsStates: { a: { status: 'shutdown' } } }, 'cancelled'],
  [{ tool: 'sendInput', status: 'completed' }, 'starting'],
])('a call %j leaves its collaborator %s', (item, expected) => {
  const coordinator = begin()
  call(coordinator, 'item/completed', spawn('a'))
  call(coordinator, 'item/started', { type: 'collabAgentToolCall', receiverThreadIds: ['a'], ...item })
  expect(coordinator.snapshot().agents.a?.status).toBe(expected)
})

describe('a turn ends', () => {
  const withCollaborator = () => {
    const coordinator = begin()
    call(coordinator, 'item/completed', spawn('a'))
    return coordinator
  }

  test('with the last of its agents, as the main one ended', () => {
    const coordinator = withCollaborator()
    expect(own(coordinator, 'turn/completed').terminalOutcome).toBeUndefined()
    expect(own(coordinator, 'turn/failed', 'a')).toMatchObject({
      isRoot: false,
      terminalOutcome: 'completed',
    })
    expect(coordinator.phase).toBe('completed')
  })

  test('with the error of the main agent', () => {
    const coordinator = begin()
    const { event } = own(coordinator, 'error', 'root', 5, 'no credit')
    expect(event).toMatchObject({
      phase: 'failed',
      error: 'no credit',
      agents: { root: { status: 'failed', completedAt: 5 } },
    })
  })

  test('as cancelled once it was being stopped', () => {
    const coordinator = begin()
    expect(coordinator.markStopping()).toMatchObject({ phase: 'stopping' })
    expect(coordinator.markStopping()).toBeUndefined()
    expect(coordinator.markWaiting()).toBeUndefined()
    expect(own(coordinator, 'turn/started').event?.phase).toBe('stopping')
    expect(own(coordinator, 'turn/completed').terminalOutcome).toBe('cancelled')
  })

  test('for those alone that were still at work', () => {
    const coordinator = withCollaborator()
    own(coordinator, 'turn/completed', 'a')
    const { agents, error } = coordinator.markAllFailed('gone')
    expect(error).toBe('gone')
    expect(Object.values(agents).map(({ status, error }) => [status, error])).toEqual([
      ['failed', 'gone'],
      ['completed', undefined],
    ])
  })
})

test('a silent agent is shown as stalled until it works again', () => {
  const coordinator = begin()
  coordinator.markStalled()
  expect(coordinator.markWaiting()).toBeUndefined()
  expect(own(coordinator, 'item/agentMessage/delta').event?.phase).toBe('streaming_response')
})

test('streaming alone gives an event every five seconds; events never change afterwards', () => {
  const coordinator = begin()
  const delta = (at: number) =>
    coordinator.handleNotification({ method: 'item/agentMessage/delta', activity: 'Receiving', at }).event
  const first = delta(1000)
  expect([delta(4000), delta(6000)?.sequence]).toEqual([undefined, first!.sequence + 1])
  expect(first?.agents.root?.updatedAt).toBe(1000)
})

test('the last 80 activities are kept, repeated ones once', () => {
  const coordinator = begin()
  for (let n = 1; n <= 80; n++)
    for (const activity of [`step ${n}`, ` step  ${n} `])
      coordinator.handleNotification({ method: 'item/started', activity, at: n })
  const { activities } = coordinator.snapshot()
  expect(activities).toHaveLength(80)
  expect(activities.at(-1)).toMatchObject({ id: 'run:activity:80', message: 'step 80' })
})
