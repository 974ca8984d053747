import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import { seal } from '../../shell/secret-store.ts'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { customModelsStorePath, readCustomModelSecret, readStoredProviders } from './custom-model-store.ts'
import { parseLocalCodexEnv } from './local-cli-env.ts'

useThrowAwayHome()
const store = (value: unknown) => {
  mkdirSync(dirname(customModelsStorePath()), { recursive: true })
  writeFileSync(customModelsStorePath(), typeof value === 'string' ? value : JSON.stringify(value))
}

test('the file of local programs is read as people write it', () => {
  const text = [
    '# mine',
    'QUILLMERE_LOCAL_CODEX_BINARY="C:\\tools\\codex.exe"\r',
    "  QUILLMERE_LOCAL_CLAUDE_BINARY = '/opt/my claude' ",
    'QUILLMERE_LOCAL_CODEX_HOME=~/old',
    'QUILLMERE_LOCAL_CODEX_HOME=~/new',
    'OTHER=1',
    '=x',
    'QUILLMERE_CODEX_MODEL',
  ]
  expect(parseLocalCodexEnv(text.join('\n'))).toEqual({
    QUILLMERE_LOCAL_CODEX_BINARY: 'C:\\tools\\codex.exe',
    QUILLMERE_LOCAL_CLAUDE_BINARY: '/opt/my claude',
    QUILLMERE_LOCAL_CODEX_HOME: '~/new',
  })
})

test('providers are read with what they leave out filled in, and keys are opened', async () => {
  expect(readStoredProviders()).toEqual([])
  const models = [{ id: 'm' }, { id: 'm', label: 'again' }, {}]
  store({
    version: 2,
    providers: [
      { id: 'a', baseUrl: 'https://a.example/', apiKey: await seal('key a'), models },
      { id: 'b', baseUrl: 'https://b.example', apiKey: 'key b', models },
      { id: '..', baseUrl: 'https://c.example', models },
      { id: 'd', models },
    ],
  })
  expect(readStoredProviders()).toMatchObject([
    { id: 'a', label: 'Custom Provider', baseUrl: 'https://a.example/v1', wireApi: 'responses' },
    { id: 'b', models: [{ id: 'm', label: 'GPT-5.4', upstreamModel: 'gpt-5.4' }] },
  ])
  expect(await readCustomModelSecret('m')).toMatchObject({ apiKey: 'key a' })
  expect(await readCustomModelSecret('m', 'custom-provider:b')).toMatchObject({ apiKey: 'key b' })
  expect(await readCustomModelSecret('..')).toBeUndefined()
})

test('the older form had each model carry its provider', () => {
  const item = { baseUrl: 'https://a.example', standardModelId: 'glm-5.2', apiKey: 'k', label: 'L' }
  store({ items: [{ ...item, id: 'one' }, { ...item, id: 'two', providerId: 'one' }, { id: 'three' }] })
  expect(readStoredProviders()).toMatchObject([
    {
      id: 'one',
      label: 'L',
      wireApi: 'chat',
      apiKey: 'k',
      models: [{ id: 'one' }, { id: 'two', label: 'L' }],
    },
  ])
  store('{')
  expect(readStoredProviders).toThrow('Failed to read local custom model settings: ')
})
