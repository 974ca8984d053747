import { expect, test } from 'vitest'
import { normalizeCodexMethod } from './codex-notification.ts'
import {
  isCodexRootTurnActivityNotification,
  readAgentMessageId,
  summarizeActivityNotification,
  summarizeNotification,
} from './progress.ts'

const collab = (fields: object) => ({ type: 'collabAgentToolCall', ...fields })

test.each([
  [{ type: 'commandExecution', command: 'git status' }, 'command: git status'],
  [{ type: 'commandExecution' }, 'command'],
  [
    { type: 'commandExecution', command: `cat > a <<END\n${'x'.repeat(9000)}` },
    `command: cat > a <<END\n${'x'.repeat(186)}…`,
  ],
  [
    { type: 'fileChange', changes: [{ path: 'a' }, {}, { filePath: 'b' }, { path: 'c' }, { path: 'd' }] },
    'file changes: a, b, c',
  ],
  [{ type: 'fileChange', changes: [{}] }, 'file changes'],
  [{ type: 'agentMessage' }, 'agent response'],
  [{ type: 'mcpToolCall', tool: 'list' }, 'tool call: list'],
  [{ type: 'imageGeneration' }, 'imageGeneration'],
  [undefined, 'item'],
  [collab({ tool: 'spawnAgent', receiverThreadIds: ['a', 'b', 'b'] }), 'collaborator spawn (2)'],
  [collab({ tool: 'spawnAgent', agentsStates: { a: {}, b: {}, c: {} } }), 'collaborator spawn (3)'],
  [collab({ tool: 'wait', agentsStates: { a: {} } }), 'collaborator wait'],
  [collab({ tool: 'spawn_agent' }), 'collaboration tool: spawn_agent'],
  [collab({}), 'collaboration tool'],
])('the item %j is described as "%s"', (item, description) => {
  expect(summarizeNotification({ method: 'item/started', params: { item } })).toBe(`Started ${description}.`)
})

test.each([
  // Method of a notification, its progress message, its message for streamed text, and whether it shows that the turn
  // is still running.
  ['turn/started', 'Codex is working on this request.', '', true],
  ['turn/completed', '', '', false],
  ['turn/failed', 'turn failed: ', '', false],
  ['thread/tokenUsage/updated', '', '', false],
  ['item/agentMessage/delta', '', 'Receiving assistant response...', true],
  ['item/commandExecution/outputDelta', '', 'Reading command output...', true],
  ['item/reasoning/textDelta', '', 'Reasoning through the task...', true],
  ['item/reasoning/summaryPartAdded', 'Codex is reasoning through the task.', '', true],
  ['item/fileChange/patchUpdated', 'Codex prepared file changes.', '', true],
  ['item/plan/delta', 'Codex is updating its plan.', '', true],
])('%s', (name, line, activity, alive) => {
  const message = { method: normalizeCodexMethod(name) }
  expect([
    summarizeNotification(message),
    summarizeActivityNotification(message),
    isCodexRootTurnActivityNotification(message),
  ]).toEqual([line, activity, alive])
})

test('only an active thread is a sign of life, and an item names its message first', () => {
  const status = (type: string) =>
    isCodexRootTurnActivityNotification({ method: 'thread/status/changed', params: { status: { type } } })
  expect([status('active'), status('idle')]).toEqual([true, false])
  expect(readAgentMessageId({ messageId: 'b', item: { id: 'a' } })).toBe('a')
  expect(readAgentMessageId({ item: {}, item_id: 'c' })).toBe('c')
})
