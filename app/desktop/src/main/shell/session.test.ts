import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'

const home = mkdtempSync(join(tmpdir(), 'quillmere-session-'))
process.env.QUILLMERE_USER_HOME = home
afterAll(() => rmSync(home, { recursive: true }))

/** Loads the module again, as after a restart of the application. */
const start = () => {
  vi.resetModules()
  return import('./session.ts')
}
const sessionOf = (token: string) => ({
  session: { token, expiresAt: '2099-01-01T00:00:00.000Z' },
  user: { id: `id-${token}`, email: 'a@example.com', displayName: token },
  more: 'kept',
})
const file = join(home, '.quillmere_stage', 'app-data', 'auth-session')

test('the session is sealed in an owner-only file and comes back at the next start, until it is cleared', async () => {
  const first = await start()
  expect(await first.readSession()).toBeNull()
  expect(await first.saveSession(sessionOf('ada'), null)).toBe(true)
  expect(readFileSync(file, 'utf8')).toMatch(/^sealed:/)
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)

  const second = await start()
  expect(await second.readSession()).toEqual(sessionOf('ada'))
  expect(await second.clearSession('ada')).toBe(true)
  expect(await (await start()).readSession()).toBeNull()
})

test('a session leaves no copy of its token behind, however it ends and whatever starts meanwhile', async () => {
  const { clearSession, codexRuntimeTokenPath, saveSession, writeCodexRuntimeToken } = await start()
  const copy = (user: string) => existsSync(codexRuntimeTokenPath(user))
  await saveSession(sessionOf('ada'), null)
  await writeCodexRuntimeToken('u', 'ada')
  expect(copy('u')).toBe(true)
  const clearing = clearSession('ada')
  await expect(writeCodexRuntimeToken('u', 'ada')).rejects.toThrow('Please sign in again.')
  expect([await clearing, copy('u')]).toEqual([true, false])

  // The agents' copy of a token is deleted even if its session was never stored.
  await writeCodexRuntimeToken('v', 'bob')
  await clearSession('bob')
  expect(copy('v')).toBe(false)

  await writeCodexRuntimeToken('w', 'eve')
  await saveSession(sessionOf('dan'), null)
  expect(copy('w')).toBe(false)
  await clearSession('dan')
  await writeCodexRuntimeToken('w', 'left by an older version')
  await (await start()).readSession()
  expect(copy('w')).toBe(false)
})

test('late answers neither remove nor replace the session of whoever signed in meanwhile', async () => {
  const { clearSession, readSession, saveSession } = await start()
  await saveSession(sessionOf('ada'), null)
  await saveSession(sessionOf('bob'), null)
  expect(await clearSession('ada')).toBe(false)
  expect(await saveSession(sessionOf('ada-2'), 'ada')).toBe(false)
  expect(await readSession()).toEqual(sessionOf('bob'))
  expect(await saveSession(sessionOf('bob-2'), 'bob')).toBe(true)
  expect(await readSession()).toEqual(sessionOf('bob-2'))
})

test('agents at work get the session that follows theirs once it is stored, and none after a sign-out', async () => {
  const { clearSession, codexRuntimeTokenPath, currentToken, saveSession, writeCodexRuntimeToken } =
    await start()
  await saveSession(sessionOf('ada'), null)
  await writeCodexRuntimeToken('u', 'ada')
  await expect(saveSession({ ...sessionOf('lost'), more: 1n } as never, 'ada')).rejects.toThrow()
  expect(currentToken('ada')).toBe('ada')

  await saveSession(sessionOf('ada'), null)
  await writeCodexRuntimeToken('u', 'ada')
  await saveSession(sessionOf('ada-2'), 'ada')
  await saveSession(sessionOf('ada-3'), 'ada-2')
  expect(['ada', 'ada-2', 'key'].map(currentToken)).toEqual(['ada-3', 'ada-3', 'key'])
  expect(readFileSync(codexRuntimeTokenPath('u'), 'utf8')).toBe('ada-3\n')
  // The old token may arrive with a prompt that was sent just before the session was renewed. The agent must get the
  // new one.
  await writeCodexRuntimeToken('u', 'ada')
  expect(readFileSync(codexRuntimeTokenPath('u'), 'utf8')).toBe('ada-3\n')
  await clearSession('ada-3')
  await saveSession(sessionOf('bob'), null)
  expect(currentToken('ada')).toBe('ada')
})

test('a session that cannot be written leaves nobody else signed in', async () => {
  const { readSession, saveSession } = await start()
  await saveSession(sessionOf('ada'), null)
  const broken = { ...sessionOf('bob'), more: 1n }
  await expect(saveSession(broken, null)).rejects.toThrow()
  expect(await readSession()).toBeNull()
  expect(existsSync(file)).toBe(false)
})

test('what is no session is removed; what no key opens waits', async () => {
  for (const [content, stays] of [
    ['no JSON', false],
    ['null', false],
    ['sealed:000000000000:AAAA', true],
  ] as const) {
    writeFileSync(file, content)
    expect(await (await start()).readSession(), content).toBeNull()
    expect(existsSync(file), content).toBe(stays)
  }
})
