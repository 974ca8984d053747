import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'

const store = vi.hoisted(() => ({
  locked: false,
  password: null as string | null,
  writes: 0,
  question: Promise.resolve(),
}))

vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    async getPassword() {
      await store.question
      if (store.locked) throw new Error('locked')
      return store.password
    }
    async setPassword(password: string) {
      if (store.locked) throw new Error('locked')
      store.writes++
      store.password = password
    }
  },
}))
const folder = mkdtempSync(join(tmpdir(), 'quillmere-secrets-'))
vi.mock('./home.ts', async (original) => ({
  ...(await original<typeof import('./home.ts')>()),
  userHomeOverride: () => '',
  quillmereAppDataPath: () => folder,
  quillmereLogsPath: () => folder,
  quillmereUnfinishedPath: () => folder,
}))
afterAll(() => rmSync(folder, { recursive: true }))

/** Loads the module again, as after a restart of the application. */
const start = () => {
  vi.resetModules()
  return import('./secret-store.ts')
}
const keyFile = join(folder, 'secret.key')
beforeEach(() => {
  rmSync(keyFile, { force: true })
  Object.assign(store, { locked: false, password: null, writes: 0 })
})

test('a sealed text opens after a restart, a plain one as it is, a changed one not at all', async () => {
  const first = await start()
  const sealed = await first.seal('geheim 😀')
  expect(sealed).toMatch(/^sealed:[0-9a-f]{12}:[\w-]+$/)
  const next = await start()
  expect(await next.open(sealed)).toEqual({ text: 'geheim 😀' })
  expect(await next.open('plain')).toEqual({ text: 'plain' })
  for (const broken of [`${sealed.slice(0, -4)}AAAA`, 'sealed:', 'sealed:000000000000:AAAA'])
    expect(await next.open(broken)).toEqual({ closed: 'damaged' })
})

test('a key store that is locked for a day loses nothing', async () => {
  const before = await (await start()).seal('before')
  store.locked = true
  const today = await start()
  expect(await today.open(before)).toEqual({ closed: 'locked' })
  const [one, two] = await Promise.all([today.seal('one'), today.seal('two')])
  if (process.platform !== 'win32') expect(statSync(keyFile).mode & 0o777).toBe(0o600)
  store.locked = false
  const later = await start()
  expect(await Promise.all([before, one, two].map(later.open))).toEqual([
    { text: 'before' },
    { text: 'one' },
    { text: 'two' },
  ])
  expect(store.writes).toBe(1)
})

test('a key store that asks its user is waited for, but holds nothing up', async () => {
  const sealed = await (await start()).seal('mine')
  let allow = () => {}
  store.question = new Promise((resolve) => {
    allow = resolve
  })
  vi.useFakeTimers()
  const { open, waitForSystemKey } = await start()
  const opened = open(sealed)
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1))
  vi.advanceTimersByTime(4000)
  vi.useRealTimers()
  expect(await opened).toEqual({ closed: 'locked' })
  allow()
  expect(await waitForSystemKey()).toBe(true)
  expect(await open(sealed)).toEqual({ text: 'mine' })
})

test('a key file that cannot be read is not replaced', async () => {
  store.locked = true
  mkdirSync(keyFile)
  const { seal } = await start()
  await expect(seal('x')).rejects.toThrow('cannot be read')
  rmSync(keyFile, { recursive: true })
  writeFileSync(keyFile, 'half')
  await seal('x')
  expect(readFileSync(keyFile, 'utf8')).not.toContain('half')
})
