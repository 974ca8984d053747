import { emptyWikiChatSession, type WikiChatDelta, type WikiChatSession } from '@quillmere/domain/wiki-chat'
import { expect, test } from 'vitest'
import { applyWikiChatSessionEvent, readLegacyWikiChatSession } from './chat-session.ts'

const shown: WikiChatSession = {
  ...emptyWikiChatSession('u', 'p'),
  status: 'running',
  activeRunId: 'run',
  sequence: 5,
  messages: [{ id: 'a', role: 'assistant', body: 'One', createdAt: '' }],
}
const delta: WikiChatDelta = {
  type: 'assistant-delta',
  userId: 'u',
  projectId: 'p',
  runId: 'run',
  messageId: 'a',
  delta: ' two',
  sequence: 6,
  at: 'now',
}

test('only what is newer and of the same chat changes it', () => {
  expect(applyWikiChatSessionEvent(shown, delta)).toMatchObject({
    sequence: 6,
    messages: [{ body: 'One two', pending: true }],
  })
  for (const late of [
    { sequence: 5 },
    { runId: 'old' },
    { messageId: 'b' },
    { projectId: 'q' },
    { userId: 'v' },
  ])
    expect(applyWikiChatSessionEvent(shown, { ...delta, ...late })).toBe(shown)
  for (const [change, wins] of [
    [{ sequence: 5 }, true],
    [{ sequence: 4 }, false],
    [{ sequence: 9, projectId: 'q' }, false],
  ] as const) {
    const snapshot = { ...shown, ...change }
    expect(applyWikiChatSessionEvent(shown, { type: 'snapshot', snapshot })).toBe(wins ? snapshot : shown)
  }
})

test('an older chat is read as far as it is one', () => {
  expect(
    ['{', '', 'null', '{"threadId":1,"messages":{}}', '{"threadId":"t","messages":[]}'].map(
      readLegacyWikiChatSession,
    ),
  ).toEqual([undefined, undefined, {}, {}, { threadId: 't', messages: [] }])
})
