import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { quillmereAppDataPath } from '../../shell/home.ts'
import { seal } from '../../shell/secret-store.ts'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { customModelsStorePath, readCustomModelSecret, readStoredProviders } from './custom-model-store.ts'
import {
  deleteCustomModel,
  deleteCustomProviderModel,
  listCustomModelProviders,
  listCustomModels,
  saveCustomModel,
  saveCustomModelProvider,
  saveCustomProviderModel,
} from './custom-models.ts'

useThrowAwayHome()
const store = (value: unknown) => {
  mkdirSync(dirname(customModelsStorePath()), { recursive: true })
  writeFileSync(customModelsStorePath(), typeof value === 'string' ? value : JSON.stringify(value))
}
const file = () => readFileSync(customModelsStorePath(), 'utf8')
const mode = (path: string) => statSync(path).mode & 0o777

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

test('the older form had each model carry its provider; the first save keeps all of it and seals the keys', async () => {
  const createdAt = '2026-01-01T00:00:00.000Z'
  const item = { baseUrl: 'https://a.example', standardModelId: 'glm-5.2', label: 'L', createdAt }
  store({
    items: [
      { ...item, id: 'one', baseUrl: 'https://old.example' },
      { ...item, id: 'two', providerId: 'one', apiKey: 'key-of-one' },
      { ...item, id: 'three', apiKey: 'key-of-three' },
      { id: 'four' },
    ],
  })
  await saveCustomModelProvider({ baseUrl: 'https://new.example', apiKey: ' key-of-new ' })
  expect(await listCustomModelProviders()).toMatchObject([
    { baseUrl: 'https://new.example/v1', models: [] },
    // A key is never combined with a URL that it wasn't stored with.
    { id: 'one', baseUrl: 'https://a.example/v1', wireApi: 'chat', models: [{ id: 'one' }, { id: 'two' }] },
    { id: 'three', models: [{ id: 'three' }] },
  ])
  expect(file()).toMatch(/^\{\n {2}"version": 2,/)
  expect(file()).not.toMatch(/key-of/)
  if (process.platform !== 'win32')
    expect([mode(customModelsStorePath()), mode(dirname(customModelsStorePath()))]).toEqual([0o600, 0o700])
  expect(await readCustomModelSecret('two')).toMatchObject({ apiKey: 'key-of-one' })
})

test('a key is kept by saves without one, also while it cannot be opened', async () => {
  const draft = { baseUrl: 'https://a.example', label: 'Lab', wireApi: 'chat' } as const
  const id = (await saveCustomModelProvider({ ...draft, apiKey: 'the-key-1' }))[0]!.id
  const { wireApi: _, ...noWireApi } = draft
  expect(await saveCustomModelProvider({ ...noWireApi, id, label: 'Other', apiKey: ' ' })).toEqual([
    expect.objectContaining({ id, label: 'Other', wireApi: 'chat', hasApiKey: true }),
  ])
  await saveCustomProviderModel({ providerId: id, id: 'm' })

  const keyFile = join(quillmereAppDataPath(), 'secret.key')
  const key = readFileSync(keyFile)
  writeFileSync(keyFile, 'other:AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=')
  expect(await saveCustomModelProvider({ ...draft, id })).toMatchObject([{ hasApiKey: false }])
  writeFileSync(keyFile, key)
  expect(await readCustomModelSecret('m')).toMatchObject({ apiKey: 'the-key-1' })
  expect(JSON.stringify([await listCustomModels(), await listCustomModelProviders()])).not.toMatch(/apiKey/)
})

test('saves at the same moment lose nothing', async () => {
  const numbers = Array.from({ length: 20 }, (_, number) => number)
  await Promise.all(
    numbers.map((number) => saveCustomModelProvider({ baseUrl: `https://${number}.example`, apiKey: 'k' })),
  )
  expect(readStoredProviders()).toHaveLength(20)
})

test('models are changed in their provider, and one id names one model', async () => {
  const apiKey = 'the-key-1'
  await saveCustomModelProvider({ id: 'a', baseUrl: 'https://a.example', apiKey })
  await saveCustomModelProvider({ id: 'b', baseUrl: 'https://b.example', apiKey })
  const model = { providerId: 'a', id: 'my model/1', standardModelId: 'unknown' }
  const [saved] = await saveCustomProviderModel(model)
  expect(saved).toMatchObject({ id: 'a', models: [{ id: 'my_model_1', standardModelId: 'gpt-5.4' }] })
  await saveCustomProviderModel({ ...model, label: 'Renamed' })
  expect((await listCustomModelProviders())[0]?.models).toMatchObject([
    { label: 'Renamed', createdAt: saved?.models[0]?.createdAt },
  ])

  const elsewhere = { ...model, providerId: 'b', baseUrl: 'https://b.example', apiKey }
  for (const refused of [saveCustomProviderModel(elsewhere), saveCustomModel(elsewhere)])
    await expect(refused).rejects.toThrow('Custom model id must be unique across providers.')
  expect(await saveCustomModel({ ...elsewhere, id: 'flat' })).toMatchObject([
    { id: 'flat', providerId: 'b' },
    { id: 'my_model_1' },
  ])
  expect((await deleteCustomProviderModel('b', 'flat')).map(({ id }) => id)).toEqual(['b', 'a'])
  // Deletes the last model of its provider, and so the provider, too. The provider "b" stays, although it has no
  // models either.
  await deleteCustomModel('my model/1')
  expect(readStoredProviders()).toMatchObject([{ id: 'b', models: [] }])
})

test('what is refused changes nothing; a damaged file stays, and its keys are not told', async () => {
  const refused: [Promise<unknown>, string][] = [
    [saveCustomModelProvider({ apiKey: 'k' }), 'Custom provider base URL is required.'],
    [saveCustomModelProvider({ baseUrl: 'https://a.example' }), 'Custom provider API key is required.'],
    [saveCustomProviderModel({ providerId: 'gone' }), 'Custom provider was not found.'],
    [saveCustomModel({ id: 'm', apiKey: 'k' }), 'Custom model base URL is required.'],
    [deleteCustomProviderModel('a', '..'), 'Custom provider and model ids are required.'],
  ]
  for (const [work, message] of refused) await expect(work).rejects.toThrow(message)
  expect(existsSync(customModelsStorePath())).toBe(false)

  store('{"apiKey": "the-key-1" oops}')
  const failure = await saveCustomModelProvider({ baseUrl: 'https://a.example', apiKey: 'k' }).catch(String)
  expect(failure).toContain('Failed to read local custom model settings: ')
  expect(failure).not.toContain('key-1')
  expect(file()).toContain('oops')
})
