import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { getApiRuntimeConfig } from './api-config.ts'
import { ensureQuillmereBasePaths, quillmereHomePath, quillmereQuickMessageConversationPath } from './home.ts'
import { useThrowAwayHome } from './testing/home.ts'

const home = useThrowAwayHome()
const cloud = 'http://127.0.0.1:4000/v1'
beforeEach(() => vi.stubEnv('QUILLMERE_LOCAL_CLOUD', cloud))

test.each([
  [undefined, undefined, 'stage', 'build-time', cloud, '.quillmere_stage'],
  ['production', undefined, 'production', 'runtime-env', cloud, '.quillmere'],
  // The data folder depends on the variable only if it contains an exact name, so that a typing error selects no other
  // folder.
  [' PRODUCTION ', undefined, 'production', 'runtime-env', cloud, '.quillmere_stage'],
  ['test', ' https://Api.example/V1// ', 'stage', 'custom-url', 'https://Api.example/V1', '.quillmere_stage'],
  [undefined, 'ftp://api.example', 'stage', 'build-time', cloud, '.quillmere_stage'],
  [undefined, 'api.example/v1', 'stage', 'build-time', cloud, '.quillmere_stage'],
])('environment %j with address %j', (name, url, environment, source, baseUrl, folder) => {
  vi.stubEnv('QUILLMERE_API_ENV', name)
  vi.stubEnv('QUILLMERE_API_BASE_URL', url)
  expect(getApiRuntimeConfig()).toEqual({
    environment,
    source,
    baseUrl,
    knownBaseUrls: { stage: cloud, production: cloud },
  })
  expect(quillmereHomePath()).toBe(join(home.path, folder))
})

test('ids never lead out of the folder of quick messages', () => {
  const folder = join(quillmereHomePath(), 'quick-messages', 'users')
  expect(quillmereQuickMessageConversationPath(' ', '..')).toBe(join(folder, 'anonymous', 'default'))
  expect(quillmereQuickMessageConversationPath('a/b', 'c \\ d')).toBe(join(folder, 'a_b', 'c_d'))
})

test.skipIf(process.platform === 'win32')(
  'other accounts can read checkouts but neither conversations nor pictures, those of older versions neither',
  () => {
    const mode = (...names: string[]) => statSync(join(quillmereHomePath(), ...names)).mode & 0o777
    mkdirSync(join(quillmereHomePath(), 'quick-messages'), { recursive: true })
    mkdirSync(join(quillmereHomePath(), 'workspaces'))
    ensureQuillmereBasePaths()
    const folders = readdirSync(quillmereHomePath()).filter((name) => name !== 'workspaces')
    expect(folders).toHaveLength(8)
    expect(folders.filter((name) => mode(name) !== 0o700)).toEqual([])
    expect([mode(), mode('workspaces')]).toEqual([0o755, 0o755])
  },
)

test('a home that cannot be written is named', () => {
  writeFileSync(quillmereHomePath(), '')
  expect(ensureQuillmereBasePaths).toThrow(`files in ${quillmereHomePath()}, but cannot write there`)
})
