import { expect, test } from 'vitest'
import { normalizeQuickMessageWorkspace, queuedRequestPreview, titleFromPrompt } from './records.ts'
import {
  parseConversations,
  parseMessages,
  parseQueuedRequestsByConversation,
  parseQuickMessageViewState,
  parseWorkspaceHistory,
} from './stored.ts'
import { formatWorkspaceHeaderLabel, shortenPath } from './workspace-labels.ts'

const chat = { id: 'c', title: 't', createdAt: '1', updatedAt: '1' }
const known = { model: 'gpt-5.6-sol-zevavaduvu', thinkingLevel: 'high' }

test('a damaged file loses only what cannot be used, and older records get a selection', () => {
  const parsers = [
    parseMessages,
    parseConversations,
    parseQueuedRequestsByConversation,
    parseWorkspaceHistory,
    parseQuickMessageViewState,
  ]
  for (const parse of parsers) expect(parse('text')).toBeNull()

  const chats = parseConversations([{ ...chat, ...known }, { ...chat, model: 'gone' }, { id: 'half' }, null])
  expect(chats?.map(({ selection }) => selection?.modelId)).toEqual([known.model, undefined])

  const message = { id: 'm', role: 'user', author: 'a', body: 'b', createdAt: '1' }
  // A role that this version does not know must not invalidate the message: a newer version may have stored it.
  const newer = { ...message, role: 'x' }
  expect(parseMessages([message, { ...message, body: 1 }, newer])).toEqual([message, newer])

  const request = {
    id: 'r',
    conversationId: 'c',
    body: 'b',
    runtimePrompt: 'b',
    attachments: [],
    createdAt: '1',
  }
  const queues = parseQueuedRequestsByConversation({
    c: [{ ...request, ...known }, { ...request, model: 'gone', thinkingLevel: '' }, 'no'],
    d: 'no',
  })
  expect(Object.entries(queues ?? {}).map(([id, queue]) => [id, queue.length])).toEqual([['c', 1]])

  expect(parseWorkspaceHistory({ localPaths: [' /a ', '/a', '', 1, '/b'] })?.localPaths).toEqual(['/a', '/b'])
})

test('labels tell much in little room', () => {
  expect(['/Users/me/work/app', '//a//b', '~/x'].map(shortenPath)).toEqual(['.../work/app', '/a/b', '~/x'])
  const workspace = normalizeQuickMessageWorkspace({
    workspace: { kind: 'ssh', target: ' T ', path: '/srv/x/y' },
  })
  expect(formatWorkspaceHeaderLabel(workspace, '')).toBe('T:.../x/y')
  expect(titleFromPrompt(`  ${'word\n'.repeat(20)}`)).toHaveLength(42)
  const { summary } = queuedRequestPreview({ id: 'r', body: 'a'.repeat(100), attachments: [] })
  expect(summary).toBe(`${'a'.repeat(93)}...`)
})
