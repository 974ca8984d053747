import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetModules } from '../lib/testing/forget-modules.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'

let text: typeof import('./t.ts')
const start = async (...languages: string[]) => {
  forgetModules()
  vi.stubGlobal('navigator', { languages: languages.slice(1), language: languages[0] })
  vi.stubGlobal('document', { documentElement: {} })
  text = await import('./t.ts')
}
beforeEach(() => start('en-US'))
afterEach(() => vi.unstubAllGlobals())

test('places are filled in once, with whatever the value holds', () => {
  const { t } = text
  expect(t('localTestSucceededWithVersion', { version: '$& {version} $1' })).toBe(
    'Local model test succeeded. Runtime: $& {version} $1',
  )
  expect(t('queuedRequestCount', { count: 0 })).toBe('Queued 0')
  expect(t('queuedRequestCount', { count: null })).toBe('Queued ')
  expect(t('no such key {count}' as never)).toBe('no such key ')
})

test('Chinese anywhere among the preferred languages wins', async () => {
  const cases = [
    [['en-US', 'en-US', 'zh-TW'], 'zh-CN'],
    [['en', 'ZH'], 'zh-CN'],
    [['zh', 'en-GB', 'fr-FR'], 'en-US'],
    [['zh-CN'], 'zh-CN'],
  ] as const
  for (const [languages, expected] of cases) {
    await start(...languages)
    expect(text.currentLanguage(), String(languages)).toBe(expected)
  }
})

test('the stored choice holds, unless it is none or the user has chosen meanwhile', async () => {
  const { files } = installMemoryBridge()
  for (const [stored, expected] of [
    ['"zh-CN"', 'zh-CN'],
    ['"zh"', 'en-US'],
    ['5', 'en-US'],
  ] as const) {
    files.set('app/language', stored)
    await start('en-US')
    expect(await text.loadLanguagePreference()).toBe(expected)
    expect(files.get('app/language')).toBe(stored)
  }
  files.set('app/language', '"en-US"')
  const loading = text.loadLanguagePreference()
  await text.setLanguage('zh-CN')
  expect(await loading).toBe('zh-CN')
  expect(files.get('app/language')).toBe('"zh-CN"')
})

test('a choice that cannot be stored holds for now and says so', async () => {
  const { bridge } = installMemoryBridge()
  bridge.cache.writeJson = async () => false
  await expect(text.setLanguage('zh-CN')).rejects.toThrow('could not be saved')
  expect(text.t('signIn')).toBe('登录')
  globalThis.quillmere = undefined
  await text.setLanguage('en-US')
  expect(text.t('signIn')).toBe('Sign in')
})
