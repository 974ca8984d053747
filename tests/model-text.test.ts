// Short texts, such as commit messages, from models of every kind, and the settings for the user's own agent programs.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LocalRuntimeOverrides } from '@quillmere/domain/agent-settings'
import type { ModelTextRequest } from '@quillmere/domain/model-text'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { installPackages } from '../tools/prepare.mjs'
import { startModelService } from './claude/model-service.ts'
import { openTurns, processesOf, sizeOf, ticking, until } from './testing/agent-turns.ts'
import { startChatService } from './testing/chat-service.ts'

declare const quillmere: DesktopBridge

const claudeFolder = join(import.meta.dirname, 'claude')
const vendor = join(
  import.meta.dirname,
  `../node_modules/@openai/codex-${process.platform}-${process.arch}/vendor`,
)
const codexBinary = join(vendor, readdirSync(vendor)[0]!, 'bin', 'codex')
const gatewayModel = 'gpt-5.6-sol-zevavaduvu'

let chat: Awaited<ReturnType<typeof startChatService>>
let claude: Awaited<ReturnType<typeof startModelService>>
let turns: Awaited<ReturnType<typeof openTurns>>

beforeAll(async () => {
  await installPackages(claudeFolder)
  claude = await startModelService()
  chat = await startChatService('provider-key-0123456789')
  turns = await openTurns({ model: gatewayModel, thinkingLevel: 'high' }, claude.env)
})
afterAll(async () => {
  await turns?.app.close()
  chat?.close()
  claude?.close()
})

const generate = (request: ModelTextRequest) =>
  turns.app.page.evaluate(
    (request) => quillmere.agent.generateModelText(JSON.parse(request)),
    JSON.stringify({ ...turns.user, ...request }),
  )
const save = (paths: LocalRuntimeOverrides) =>
  turns.app.page.evaluate((paths) => quillmere.agent.saveLocalCodexSettings(paths), paths)
const tryCodex = (paths: LocalRuntimeOverrides) =>
  turns.app.page.evaluate((paths) => quillmere.agent.testLocalCodexSettings(paths), paths)

/** Creates a shell script that takes the place of one of the user's programs. */
function makeProgram(name: string, lines: string): string {
  const path = join(turns.app.home, name)
  writeFileSync(path, `#!/bin/sh\n${lines}\n`, { mode: 0o755 })
  return path
}

/** Signs in the user's own Codex, with the scripted model as its service. */
function signInToCodex(): void {
  const { cloud, home } = turns.app
  mkdirSync(join(home, '.codex'), { recursive: true })
  writeFileSync(
    join(home, '.codex', 'config.toml'),
    `model_provider = "test"\n[model_providers.test]\nname = "Test"\nwire_api = "responses"\n` +
      `base_url = "${cloud.url}/model/openai/v1"\nexperimental_bearer_token = "${turns.user.authToken}"\n`,
  )
}

test("the user's own programs are tried out before they are saved: each outcome in one sentence", async () => {
  const missing = await tryCodex({ codexBinary: '/nowhere/codex' })
  expect(missing).toMatchObject({ ok: false, settings: { saved: { codexBinary: '/nowhere/codex' } } })
  expect(missing.error).toBe('Configured local Codex binary does not exist: /nowhere/codex')
  expect((await tryCodex({ codexBinary })).error).toMatch(/Run codex login first/)
  signInToCodex()
  const strange = makeProgram('strange', 'echo Welcome to the jungle; exit 3')
  expect((await tryCodex({ codexBinary: strange })).error).toBe('Codex app-server exited with code 3')
  expect(await tryCodex({ codexBinary })).toMatchObject({
    ok: true,
    message: 'OK',
    version: expect.stringMatching(/\d/),
  })
  const claudeBinary = makeProgram('other', 'echo Welcome to the jungle')
  const claudeCode = await turns.app.page.evaluate(
    (claudeBinary) => quillmere.agent.testLocalClaudeCodeSettings({ claudeBinary }),
    claudeBinary,
  )
  expect(claudeCode).toEqual({ ok: true, settings: claudeCode.settings })
  const { saved } = await turns.app.page.evaluate(() => quillmere.agent.getLocalCodexSettings())
  expect(saved.codexBinary).toBe('')
  expect(processesOf('local-codex-settings-test')).toEqual([])
})

test('a text comes from models of every kind, also for a worktree that is not on this machine', async () => {
  signInToCodex()
  await save({ codexBinary, claudeBinary: join(claudeFolder, 'claude') })
  await turns.app.page.evaluate(async (baseUrl) => {
    const apiKey = 'provider-key-0123456789'
    await quillmere.agent.saveCustomModelProvider({ id: 'p', baseUrl, apiKey, wireApi: 'chat' })
    await quillmere.agent.saveCustomProviderModel({ providerId: 'p', id: 'm', standardModelId: 'kimi-k2.7' })
  }, chat.url)
  const kinds = {
    quillmere: [gatewayModel, 'high'],
    custom: ['custom:m', 'high'],
    'local-codex': ['local-gpt-5.5', 'high'],
    'local-claude-code': ['claude-opus-4-8-claude-code', 'xhigh'],
  } as const
  const answers = Object.entries(kinds).map(async ([provider, [model, thinkingLevel]]) => {
    const request = { model, thinkingLevel, taskId: provider, worktreePath: '/on/another/host' }
    const result = await generate({ ...request, prompt: '@say Herons.' })
    expect(result).toEqual({ ok: true, text: 'Herons.', model, provider })
  })
  await Promise.all(answers)
})

test('ten texts at once disturb neither each other nor the turn in their worktree', async () => {
  const { run, stop, status, file, id, request } = turns.makeTask('busy')
  const turn = run(ticking)
  await until(() => sizeOf(file('ticks')) > 0)
  const before = await status()
  const texts = Array.from({ length: 10 }, async (_, number) => {
    const prompt = `@run cat ticks > /dev/null\n@say Text ${number}`
    const { text } = await generate({ ...request, taskId: id, thinkingLevel: 'high', prompt })
    expect(text).toBe(`Text ${number}`)
  })
  await Promise.all(texts)
  expect(await status()).toMatchObject({ running: true, turnId: before.turnId })
  const size = sizeOf(file('ticks'))
  await until(() => sizeOf(file('ticks')) > size)
  await stop()
  await turn
})

test('a program that never gets through its start ends with its request, or with the application', async () => {
  signInToCodex()
  await save({ codexBinary: makeProgram('silent', 'trap "" TERM; while :; do sleep 0.1; done') })
  const request = { model: 'local-gpt-5.5', thinkingLevel: 'high', prompt: 'Hi', taskId: 'silent' }
  const late = await generate({ ...request, timeoutMs: 1000 })
  expect(late).toMatchObject({ ok: false, error: 'Model text generation timed out.' })
  const silentPrograms = () =>
    execFileSync('sh', ['-c', `ps -eo args | grep -c '[ ]${turns.app.home}/silent' || true`], {
      encoding: 'utf8',
    })
  await until(() => silentPrograms() === '0\n')

  void generate(request).catch(() => {})
  await until(() => silentPrograms() !== '0\n')
  await turns.app.quit()
  expect(silentPrograms()).toBe('0\n')
})
