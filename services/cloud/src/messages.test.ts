import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openCloud, taskList } from './testing/people.ts'

const message = (id: string, minute: number, more: object = {}) => ({
  id,
  role: 'user',
  author: 'Ann',
  body: `Text of ${id}`,
  createdAt: '10:00',
  createdAtIso: `2027-01-01T10:${String(minute).padStart(2, '0')}:00.000Z`,
  ...more,
})
const ids = ({ body }: { body: { items: { id: string }[] } }) => body.items.map(({ id }) => id)

test('a timeline is paged from its end, takes changed copies, and grows no file when it is sent again', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const tasks = await taskList(ann)
  const path = `${tasks}/${(await ann(`POST ${tasks}`, { title: 'T' })).body.task.id}/messages`
  const payload = { operationId: 'o', domain: 'git', filesChanged: 0 }
  const messages = [
    message('b', 2),
    message('a', 1),
    message('z', 3, { kind: 'operation', role: 'system', payload }),
    message('c', 3),
    message('d', 4),
  ]
  const stored = (await ann(`POST ${path}`, { messages })).body.items
  expect(stored[2]).toMatchObject({ kind: 'operation', payload, attachments: null, durationMs: null })
  const size = () => readFileSync(join(cloud.dataFolder, 'records.jsonl')).length
  const before = size()
  await ann(`POST ${path}`, { messages })
  await ann(`POST ${path}`, { messages: stored })
  expect(size()).toBe(before)

  await ann(`POST ${path}`, { messages: [message('z', 3, { body: 'New' })] })
  const page = await ann(`GET ${path}?limit=3`)
  expect(ids(page)).toEqual(['z', 'c', 'd'])
  expect(page.body.items[0].body).toBe('New')
  const older = await ann(`GET ${path}?limit=3&cursor=${page.body.nextCursor}`)
  expect([ids(older), older.body.nextCursor]).toEqual([['a', 'b'], null])
})

test('a chat moves up with its messages and its model, which also ends the old thread', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const chats = '/quick-message/conversations'
  const selection = { version: 2, model: 'one' }
  const make = (id: string) =>
    ann(`POST ${chats}`, { id, title: 'New chat', selection, workspaceKind: 'local' })
  const [first] = [await make('first'), await make('second')]
  expect(first.body.conversation).toMatchObject({ id: 'first', selection, workspace: { kind: 'local' } })
  const order = async () => ids(await ann(`GET ${chats}`))

  const ssh = { workspaceKind: 'ssh', workspacePath: '/srv', workspaceSshTarget: 'me@host' }
  await ann(`PATCH ${chats}/first`, { title: 'Renamed', codexThreadId: 'thread', selection })
  expect(await order()).toEqual(['second', 'first'])
  const moved = await ann(`PATCH ${chats}/first`, ssh)
  expect(moved.body.conversation.workspace).toEqual({ kind: 'ssh', target: 'me@host', path: '/srv' })
  expect([await order(), moved.body.conversation.codexThreadId]).toEqual([['first', 'second'], 'thread'])
  const other = await ann(`PATCH ${chats}/first`, { selection: { ...selection, model: 'two' } })
  expect(other.body.conversation.codexThreadId).toBeNull()

  const later = { ...message('m', 0), createdAtIso: new Date(Date.now() + 5000).toISOString() }
  await ann(`POST ${chats}/second/messages`, { messages: [later] })
  expect(await order()).toEqual(['second', 'first'])

  const bob = cloud.person('bob')
  const gone = 'Quick message conversation not found'
  expect((await bob(`GET ${chats}/first/messages`)).body.error.message).toBe(gone)
  expect((await ann(`GET ${chats}/first/messages`)).body).toEqual({ items: [], nextCursor: null })
  await ann(`PATCH ${chats}/first`, { archived: true })
  expect((await ann(`GET ${chats}/first/messages`)).body.error.message).toBe(gone)
  expect(await order()).toEqual(['second'])
})
