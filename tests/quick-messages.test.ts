// Quick messages in the built application: the real Codex works on a scripted model, and the page is loaded anew,
// killed and cut off from the cloud in between.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { AuthSession, QuickMessage, QuickMessageConversation } from '@quillmere/domain/cloud-records'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import type { startCloud } from '../services/cloud/src/server.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'
import { until } from './testing/agent-turns.ts'

declare const quillmere: DesktopBridge

let app: Driven & { cloud: Awaited<ReturnType<typeof startCloud>> }
let ann: AuthSession
beforeAll(async () => {
  await build()
  app = (await openApplication()) as typeof app
  ann = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
  await app.page.evaluate((session) => quillmere.session.save(session, null), ann)
  await app.page.reload()
})
afterAll(() => app?.close())

const openQuickMessages = () => app.page.getByRole('button', { name: 'Quick Messages' }).click()
const composer = () => app.page.getByRole('textbox', { name: 'Ask anything, or paste a message shortcut...' })
async function send(text: string): Promise<void> {
  await composer().fill(text)
  await composer().press('Enter')
}
const startChat = () => app.page.getByRole('button', { name: 'New chat', exact: true }).first().click()
const titles = () => app.page.locator('.chat-row-main > .cut').allInnerTexts()
const messages = () => app.page.locator('.message-card > .markdown-message').allInnerTexts()
const shows = (...expected: string[]) => expect.poll(messages, { timeout: 15_000 }).toEqual(expected)

/** The newest chat as the cloud has it. */
async function inCloud() {
  const call = caller(app.cloud.url, ann.session.token)
  const chats = (await call('GET /quick-message/conversations')).body.items as QuickMessageConversation[]
  const path = `/quick-message/conversations/${chats[0]?.id}/messages`
  const items = ((await call(`GET ${path}`)).body.items ?? []) as QuickMessage[]
  return { chats, bodies: items.map(({ body }) => body) }
}
const agentWorksOn = (words: string) =>
  until(() =>
    app.cloud
      .requests('POST /model/openai/v1/responses')
      .some(({ body }) => JSON.stringify(body).includes(words)),
  )

test('a chat works in a folder of its own, and its next message waits for the answer', async () => {
  await openQuickMessages()
  await startChat()
  await send('@run echo hi > made.txt; sleep 1\n@say Made.')
  await send('@say Again.')
  await app.page.getByRole('list', { name: 'Queued requests' }).waitFor()
  await shows('@run echo hi > made.txt; sleep 1\n@say Made.', 'Made.', '@say Again.', 'Again.')
  await until(async () => (await inCloud()).bodies.length === 4)
  const { workspace, title, codexThreadId } = (await inCloud()).chats[0]!
  expect(readFileSync(join(workspace?.path ?? '', 'made.txt'), 'utf8')).toBe('hi\n')
  expect([title, typeof codexThreadId]).toEqual(['@run echo hi > made.txt; sleep 1 @say Made', 'string'])
})

test('a reload in the middle of a turn loses neither its answer nor what waits', async () => {
  await startChat()
  await send('@run sleep 3\n@say One, in the end.')
  await send('@say Two.')
  await agentWorksOn('One, in the end.')
  await app.page.reload()
  // The page is not even opened.
  await until(async () => (await inCloud()).bodies.at(-1) === 'Two.')
  await openQuickMessages()
  await shows('@run sleep 3\n@say One, in the end.', 'One, in the end.', '@say Two.', 'Two.')
})

test('after a kill in the middle of a turn the chat tells what became of it and goes on', async () => {
  await startChat()
  await send('@run sleep 30\n@say Never.')
  await agentWorksOn('Never.')
  await app.kill('main')
  await app.restart()
  await openQuickMessages()
  await shows('@run sleep 30\n@say Never.', 'Quick message stopped.')
  await send('@say Back.')
  await shows('@run sleep 30\n@say Never.', 'Quick message stopped.', '@say Back.', 'Back.')
})

test('a turn is stopped, and a chat that was written without a network reaches the cloud', async () => {
  await app.cloud.offline(true)
  await startChat()
  await send('@say Unheard.')
  await app.page.getByRole('button', { name: 'Stop' }).click()
  await app.page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
  await app.kill('browser')
  await app.cloud.offline(false)
  await app.restart()
  await until(async () => (await inCloud()).bodies.includes('@say Unheard.'))
  await openQuickMessages()
  await expect.poll(titles).toHaveLength(4)
  expect((await inCloud()).chats).toHaveLength(4)
})
