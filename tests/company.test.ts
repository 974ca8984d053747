// A developer in a company's network who starts the application by a double click. The proxy and certificate settings
// of their login shell must apply all the same.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { startCompany } from '../app/desktop/src/main/network/testing/company.ts'
import { emptyFolder } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { openTurns } from './testing/agent-turns.ts'
import { startChatService } from './testing/chat-service.ts'

declare const quillmere: DesktopBridge

const key = 'provider-key-0123456789'
const secret = 'word-of-the-profile'
let chat: Awaited<ReturnType<typeof startChatService>>
let company: Awaited<ReturnType<typeof startCompany>>
let turns: Awaited<ReturnType<typeof openTurns>>

beforeAll(async () => {
  chat = await startChatService(key)
  company = await startCompany(Number(new URL(chat.url).port))
  const vendor = join(
    import.meta.dirname,
    `../node_modules/@openai/codex-${process.platform}-${process.arch}/vendor`,
  )
  const programs = join(vendor, readdirSync(vendor)[0]!, 'bin')
  const shell = join(emptyFolder(), 'shell')
  const profile = [
    'echo Welcome; sleep 3',
    `export PATH="${programs}:$PATH" COMPANY_WORD=${secret}`,
    `export https_proxy=${company.proxy} SSL_CERT_FILE=${company.certificate}`,
    'sh -c "$2"; exit 1',
  ]
  writeFileSync(shell, `#!/bin/sh\n${profile.join('\n')}\n`, { mode: 0o755 })
  const bare = { TERM: '', SHELL: shell, PATH: '/usr/bin:/bin', SSL_CERT_FILE: '', NODE_EXTRA_CA_CERTS: '' }
  turns = await openTurns({ model: 'local-gpt-5.5', thinkingLevel: 'high' }, bare)
})
afterAll(async () => {
  await turns?.app.close()
  company?.close()
  chat?.close()
})

test('the first prompt finds the program and the keys that a slow profile sets', async () => {
  const { cloud, home } = turns.app
  mkdirSync(join(home, '.codex'))
  writeFileSync(
    join(home, '.codex', 'config.toml'),
    `model_provider = "test"\n[model_providers.test]\nname = "Test"\nwire_api = "responses"\n` +
      `base_url = "${cloud.url}/model/openai/v1"\nexperimental_bearer_token = "${turns.user.authToken}"\n`,
  )
  const { run, file } = turns.makeTask('own')
  const result = await run('@run env > environment\n@say Here.')
  expect(result).toMatchObject({ ok: true, finalMessage: 'Here.', provider: 'local-codex' })
  expect(readFileSync(file('environment'), 'utf8')).toContain(`COMPANY_WORD=${secret}`)
})

test("a model behind the company's proxy and certificate works, and its agent gets no more than these", async () => {
  const provider = { id: 'c', baseUrl: 'https://models.company', wireApi: 'chat', apiKey: key } as const
  await turns.app.page.evaluate(async (provider) => {
    await quillmere.agent.saveCustomModelProvider(provider)
    await quillmere.agent.saveCustomProviderModel({ providerId: 'c', id: 'c', standardModelId: 'kimi-k2.7' })
  }, provider)
  const { run, file } = turns.makeTask('custom', { model: 'custom:c' })
  expect(await run('@run env > environment\n@say Here.')).toMatchObject({ ok: true, finalMessage: 'Here.' })
  expect(company.reached).toContain('models.company:443')
  const environment = readFileSync(file('environment'), 'utf8')
  expect(environment).toContain(`HTTPS_PROXY=${company.proxy}`)
  expect(environment).not.toContain(secret)
})

test('none of it is in a log', async () => {
  const folder = join(turns.app.quillmereHome, 'logs')
  const logs = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'))
  expect(logs.join('')).not.toMatch(new RegExp(`${secret}|${company.proxy}|ann:word`))
})
