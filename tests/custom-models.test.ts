// Models that the user adds, in the built application with the real Codex. There are providers with the Responses API
// and with the Chat Completions API.
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { CustomProviderDraft } from '@quillmere/domain/agent-settings'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { openTurns, processesOf, until } from './testing/agent-turns.ts'
import { startChatService } from './testing/chat-service.ts'

declare const quillmere: DesktopBridge

const icon = join(import.meta.dirname, '../app/desktop/resources/icon.png')
const key = 'provider-key-0123456789'
let chat: Awaited<ReturnType<typeof startChatService>>
let turns: Awaited<ReturnType<typeof openTurns>>

beforeAll(async () => {
  chat = await startChatService(key)
  turns = await openTurns({ model: 'custom:chat', thinkingLevel: 'high' })
  await save({ id: 'chat', baseUrl: chat.url, wireApi: 'chat', apiKey: key }, 'kimi-k2.7')
  const { url } = turns.app.cloud
  const apiKey = turns.user.authToken
  await save({ id: 'responses', baseUrl: `${url}/model/openai/v1`, wireApi: 'responses', apiKey }, 'gpt-5.5')
})
afterAll(async () => {
  await turns?.app.close()
  chat?.close()
})

/** Saves a provider. If `standardModelId` is given, also saves a model with the same id as the provider. */
const save = (draft: CustomProviderDraft & { id: string }, standardModelId?: string) =>
  turns.app.page.evaluate(
    async ([draft, standardModelId]) => {
      const providers = await quillmere.agent.saveCustomModelProvider(draft)
      if (!standardModelId) return providers
      return quillmere.agent.saveCustomProviderModel({ providerId: draft.id, id: draft.id, standardModelId })
    },
    [draft, standardModelId] as const,
  )

/** Returns the files in the temporary home directory that contain the text, except those of the browser. */
const filesWith = (text: string) =>
  execFileSync('sh', ['-c', `grep -rlF '${text}' '${turns.app.home}' --exclude-dir=session-data || true`], {
    encoding: 'utf8',
  })

const inTheirWay = {
  chat: [
    '@think Let me look.',
    '@run env > environment; echo hi > made',
    '@call view_image {"path":"shot.png"}',
    '@call multi_agent_v1__spawn_agent {"message":"@run echo hi > by-collaborator\\n@say Inner words."}',
    '@call multi_agent_v1__wait_agent {"targets":["AGENT"]}',
    '@say First.',
  ],
  responses: [
    '@think 0.1',
    '@run env > environment; echo hi > made',
    '@agent @run echo hi > by-collaborator',
    '@say First.',
  ],
}

test.each(['chat', 'responses'] as const)(
  'a model of a provider that speaks %s works like any other, also after a restart',
  async (id) => {
    const { run, seen, file } = turns.makeTask(id, { model: `custom:${id}` })
    copyFileSync(icon, file('shot.png'))
    const result = await run(inTheirWay[id].join('\n'))
    expect(result).toMatchObject({ ok: true, provider: 'custom', finalMessage: 'First.' })
    expect([existsSync(file('made')), existsSync(file('by-collaborator'))]).toEqual([true, true])
    expect(readFileSync(file('environment'), 'utf8')).not.toContain('CUSTOM_MODEL_API_KEY')
    const { lines, text, states } = await seen()
    expect(text).toBe('First.')
    expect(lines).toEqual(
      expect.arrayContaining(['Codex is reasoning through the task.', 'Receiving assistant response...']),
    )
    expect(Object.keys(states.at(-1)!.agents)).toHaveLength(2)
    expect(await run('@say Second.')).toMatchObject({ ok: true, sessionReused: true })
    if (id === 'chat') expect(JSON.stringify(chat.requests.at(-1))).toContain('data:image/png;base64')

    await turns.app.restart()
    await turns.listen()
    const { threadId } = result
    expect(await run('@say Third.', { threadId })).toMatchObject({
      ok: true,
      threadId,
      finalMessage: 'Third.',
    })
    if (id === 'chat') expect(JSON.stringify(chat.requests.at(-1))).toContain('Let me look.')
  },
)

test('a model whose agent offers some tools only to a search finds and uses them', async () => {
  await save({ id: 'searching', baseUrl: chat.url, wireApi: 'chat', apiKey: key }, 'gpt-5.5')
  const { run, file } = turns.makeTask('searching', { model: 'custom:searching' })
  const steps = [
    '@call tool_search {"query":"spawn agent","limit":5}',
    '@call tool_search {"query":"spawn agent","limit":5}',
    ...inTheirWay.chat.slice(-3),
  ]
  expect(await run(steps.join('\n'))).toMatchObject({ ok: true, finalMessage: 'First.' })
  expect(existsSync(file('by-collaborator'))).toBe(true)
  const names = chat.requests.at(-1)?.tools?.map((tool) => tool.function.name)
  expect(new Set(names).size).toBe(names?.length)
})

test('a model that takes only text is told of a picture and goes on', async () => {
  const { run, file } = turns.makeTask('blind')
  copyFileSync(icon, file('shot.png'))
  const look = '@call view_image {"path":"shot.png"}'
  expect(await run(`@blind\n${look}\n@say Sorry.`)).toMatchObject({ ok: true, finalMessage: 'Sorry.' })
  expect(JSON.stringify(chat.requests.at(-1))).toContain('[A picture, which this model cannot see.]')
})

test('a provider that asks for a pause or wants its signatures back ends no turn', async () => {
  const { run, seen } = turns.makeTask('pausing')
  const result = await run('@pause\n@signed\n@run echo hi > made\n@run cat made\n@say Done.')
  expect(result).toMatchObject({ ok: true, finalMessage: 'Done.' })
  const { states } = await seen()
  expect(JSON.stringify(states)).toContain('has asked for a pause. Will try again in 1s.')
})

test('an answer that its provider has truncated is marked, and an empty one is a failure', async () => {
  const { run } = turns.makeTask('truncated')
  expect(await run('@half Well, it')).toMatchObject({ finalMessage: 'Well, it', truncatedBy: 'length' })
  expect(await run('@half')).toMatchObject({ ok: false, error: expect.stringContaining('maximum output') })
  expect((await run('@say Whole.')).truncatedBy).toBeUndefined()
})

test('a provider that fails is heard in its own words, and the next turn works', async () => {
  const failures = {
    '@refuse 402': 'The key [redacted] has no credit left.',
    '@rubbish': 'Please sign in to the hotel.',
    '@cut': 'The answer of the model was cut off.',
  }
  const checks = Object.entries(failures).map(async ([prompt, words]) => {
    const { run } = turns.makeTask(prompt.slice(1, 4))
    expect(await run(prompt)).toMatchObject({ ok: false, error: expect.stringContaining(words) })
    expect(await run('@say Works.')).toMatchObject({ ok: true, finalMessage: 'Works.' })
  })
  await Promise.all(checks)
})

test.each([
  ['at once', false],
  ['in the answer', true],
])(
  'a conversation that is too long for its model goes on, and so it does after a prompt that is: told %s',
  async (when, saysSoLate) => {
    const small = await startChatService(key, 16_000, saysSoLate)
    try {
      await save({ id: 'small', baseUrl: small.url, wireApi: 'chat', apiKey: key }, 'kimi-k2.7')
      const { run, seen, stop } = turns.makeTask(`long-${when}`, { model: 'custom:small' })
      expect(await run('Hi')).toMatchObject({
        ok: false,
        error: "This model's maximum context length is 4000 tokens. Shorten the messages.",
      })
      small.setLimit(120_000)
      const words = (count: number) => 'word '.repeat(count)
      let threadId: string | undefined
      for (const answer of ['One.', 'Two.', 'Three.']) {
        const result = await run(`${words(9000)}\n@say ${answer}`, { threadId })
        expect(result).toMatchObject({ ok: true, finalMessage: answer })
        threadId = result.threadId
      }
      expect(JSON.stringify((await seen()).states)).toContain('The conversation is too long for this model.')
      const refused = await run(`${words(30_000)}\n@say Never.`, { threadId })
      expect(refused).toMatchObject({ ok: false, error: expect.stringMatching(/^This prompt is too long/) })
      // The user can also stop the turn while a new agent session is starting for it.
      const newSessions = async () =>
        (await seen()).lines.filter((line) => line.includes('too long for this'))
      const before = (await newSessions()).length
      const stopped = run(`${words(30_000)}\n@say Never.`, { threadId })
      await until(async () => (await newSessions()).length > before)
      await stop()
      expect(await stopped).toMatchObject({ ok: false, error: 'Codex turn cancelled by user.' })
      expect(await run('@say Short.', { threadId })).toMatchObject({ ok: true, finalMessage: 'Short.' })
    } finally {
      small.close()
    }
  },
)

test('the chat of a wiki knows what was asked before, also after a change of the effort', async () => {
  await save({ id: 'wiki', baseUrl: chat.url, wireApi: 'chat', apiKey: key }, 'glm-5.2')
  const repositoryPath = join(turns.app.home, 'wiki.git')
  execFileSync('git', ['init', '-q', '--bare', repositoryPath])
  const ask = (question: string, thinkingLevel: string) =>
    turns.app.page.evaluate(
      async (input) => {
        const started = await quillmere.wiki.startChatTurn(input)
        for (;;) {
          const session = await quillmere.wiki.getChatSession(input)
          if (session.status === 'idle') return { ...started, session }
          await new Promise((done) => setTimeout(done, 50))
        }
      },
      {
        ...turns.user,
        projectId: 'wiki',
        projectName: 'Wiki',
        repositoryUrl: '',
        wikiDirectories: [],
        selectedDocumentPath: '',
        repositoryPath,
        branch: 'origin/main',
        question,
        model: 'custom:wiki',
        thinkingLevel,
      },
    )
  await ask('Remember: blue whale.', 'high')
  const { session } = await ask('What did I ask?\n@say A whale.', 'max')
  expect(session.messages.at(-1)).toMatchObject({ body: 'A whale.' })
  expect(JSON.stringify(chat.requests.at(-1)!.messages)).toContain('blue whale')
})

test('a word that a service on this machine takes for a key stays what it is in files and answers', async () => {
  const local = await startChatService('placeholder')
  try {
    await save({ id: 'local', baseUrl: local.url, wireApi: 'chat', apiKey: 'placeholder' }, 'kimi-k2.7')
    const { run, file } = turns.makeTask('local', { model: 'custom:local' })
    const result = await run('@run echo placeholder > made\n@say A placeholder.')
    expect(result).toMatchObject({ ok: true, finalMessage: 'A placeholder.' })
    expect(readFileSync(file('made'), 'utf8')).toBe('placeholder\n')
  } finally {
    local.close()
  }
})

test('a stop closes the connection to the provider', async () => {
  const { run, stop, seen } = turns.makeTask('stopped')
  const turn = run('@hang')
  await until(async () => (await seen()).text !== '')
  const before = chat.closed()
  expect(await stop()).toMatchObject({ ok: true, stopped: true })
  expect(await turn).toMatchObject({ ok: false })
  await until(() => chat.closed() === before + 1)
})

test('a changed key or address holds from the next turn on; a deleted model ends its turn', async () => {
  const other = await startChatService('another-key-0123')
  try {
    const { run, seen, id } = turns.makeTask('changing', { model: 'custom:changing' })
    await save({ id: 'changing', baseUrl: chat.url, wireApi: 'chat', apiKey: key }, 'glm-5.2')
    const { threadId } = await run('@say One.')
    await save({ id: 'changing', baseUrl: other.url, apiKey: 'another-key-0123' })
    expect(await run('@say Two.', { threadId })).toMatchObject({ ok: true, threadId, sessionRestarted: true })
    expect(JSON.stringify(other.requests.at(-1))).toContain('One.')

    const turn = run('@hang')
    await until(async () => (await seen()).text.endsWith('Well, '))
    await turns.app.page.evaluate(() => quillmere.agent.deleteCustomModelProvider('changing'))
    expect(await turn).toMatchObject({ ok: false })
    expect(processesOf(id)).toEqual([])
    await expect(run('@say Three.')).rejects.toThrow(/model/i)
  } finally {
    other.close()
  }
})

test('a provider is tried out before it is saved', async () => {
  const tryOut = (draft: object) =>
    turns.app.page.evaluate((draft) => quillmere.agent.testCustomModel(draft), draft)
  const known = { id: 'chat', providerId: 'chat', standardModelId: 'kimi-k2.7', baseUrl: chat.url }
  expect(await tryOut({ ...known, apiKey: '' })).toEqual({ ok: true, message: 'OK' })
  expect(await tryOut({ ...known, apiKey: 'wrong-key-0123' })).toEqual({
    ok: false,
    error: expect.stringContaining('Wrong key: Bearer [redacted]'),
  })
  expect(await tryOut({ ...known, id: 'new', apiKey: '' })).toMatchObject({ ok: true })
  expect(await tryOut({ ...known, id: 'new', providerId: 'new' })).toMatchObject({
    error: 'Custom model API key is required.',
  })
})

test('no key is in any file, nor in what the page gets, also when the provider repeats it', async () => {
  await save({ id: 'wrong-kind', baseUrl: chat.url, wireApi: 'responses', apiKey: key }, 'gpt-5.5')
  const { error } = await turns.makeTask('wrong-kind', { model: 'custom:wrong-kind' }).run('Hi')
  expect(error).toMatch(/Nothing here for \[redacted\] \(http.*\/responses\)/)
  expect(filesWith(key)).toBe('')
  const lists = await turns.app.page.evaluate(() =>
    Promise.all([quillmere.agent.listCustomModels(), quillmere.agent.listCustomModelProviders()]),
  )
  expect(JSON.stringify(lists)).not.toContain(key)
})
