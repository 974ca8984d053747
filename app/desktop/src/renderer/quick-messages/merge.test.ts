import type { QuickMessage, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { expect, test } from 'vitest'
import { mergeMessageLists, orderQuickMessageConversations } from './merge.ts'

const at = (minute: number) => new Date(Date.UTC(2027, 0, 1, 12, minute)).toISOString()

test('pinned chats come first, then those used last; one without a time comes at the end', () => {
  const chat = (id: string, minute?: number) =>
    ({ id, updatedAt: '12:00', ...(minute && { updatedAtIso: at(minute) }) }) as QuickMessageConversation
  const chats = [chat('old', 1), chat('timeless'), chat('new', 9), chat('pinned', 2), chat('pinned later', 3)]
  const ordered = orderQuickMessageConversations(chats, ['pinned', 'pinned later'])
  expect(ordered.map(({ id }) => id)).toEqual(['pinned later', 'pinned', 'new', 'old', 'timeless'])
})

test('a message of which several copies come is shown once, at its place and complete', () => {
  const message = (id: string, minute: number, more: Partial<QuickMessage> = {}): QuickMessage => ({
    id,
    conversationId: 'c',
    role: 'assistant',
    author: 'Quillmere',
    body: id,
    attachments: [],
    createdAt: '12:00',
    createdAtIso: at(minute),
    ...more,
  })
  const complete = message('answer', 2, { body: 'All of it.', durationMs: 9 })
  const current = [message('question', 1), complete, message('last', 5)]
  expect(mergeMessageLists(current, [message('question', 1), message('last', 5)])).toBe(current)
  const merged = mergeMessageLists(current, [
    message('same time', 5),
    message('between', 3),
    message('answer', 2, { body: 'All' }),
    message('last', 5, { body: '', error: 'Why' }),
  ])
  expect(merged.map(({ id, body }) => [id, body])).toEqual([
    ['question', 'question'],
    ['answer', 'All of it.'],
    ['between', 'between'],
    ['last', 'last'],
    ['same time', 'same time'],
  ])
  expect(merged[3]?.error).toBe('Why')
})
