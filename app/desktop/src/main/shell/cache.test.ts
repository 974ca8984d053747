import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { deleteJson, readJson, resolveCacheFilePath, writeJson, writeListEnd } from './cache.ts'
import { quillmereCachePath, quillmereLogsPath, quillmereUnfinishedPath } from './home.ts'
import { useThrowAwayHome } from './testing/home.ts'
import { removeUnfinished } from './write-file.ts'

useThrowAwayHome()

test('a value is stored, replaced and deleted under its key', async () => {
  expect(await readJson('users/u1/list.json')).toBeNull()
  expect(await writeJson('users/u1/list.json', { text: 'Grüße\u2028' })).toBe(true)
  expect(await readJson(' /users// u1 /list.json/')).toEqual({ text: 'Grüße\u2028' })
  expect(await writeJson('users/u1/list.json', undefined)).toBe(true)
  expect(readFileSync(join(quillmereCachePath(), 'users', 'u1', 'list.json'), 'utf8')).toBe('null\n')
  expect(await deleteJson('users/u1/list.json')).toBe(true)
  expect(await deleteJson('users/u1/list.json')).toBe(false)
})

test.each(['', '//', '../x', 'a/./b', 'a b', 'a?', 'a\\b', 'a\0', 7])(
  'the key %j leaves no trace',
  async (key) => {
    expect([await readJson(key), await writeJson(key, 1), await deleteJson(key)]).toEqual([
      null,
      false,
      false,
    ])
    expect([existsSync(quillmereCachePath()), existsSync(quillmereLogsPath())]).toEqual([false, false])
  },
)

test('of many quick writes and deletes the last one counts', async () => {
  // The first values are the largest, so writing them takes the longest. All the same, the last value must remain.
  const writes = [8, 4, 2, 1, 0].map((size) => writeJson('a', [size, 'x'.repeat(size * 500_000)]))
  expect(await readJson('a')).toEqual([0, ''])
  expect(await Promise.all(writes)).toEqual([true, true, true, true, true])
  const [, gone, last] = await Promise.all([writeJson('a', 1), deleteJson('a'), writeJson('a', 2)])
  expect([gone, last, await readJson('a')]).toEqual([true, true, 2])
  expect(readdirSync(quillmereCachePath())).toEqual(['a'])
})

test('a value without a JSON form leaves the old document', async () => {
  await writeJson('a', 'old')
  expect(await writeJson('a', 1n)).toBe(false)
  expect(await readJson('a')).toBe('old')
})

test('a damaged document is set aside, an unreadable one is never taken for a missing one', async () => {
  mkdirSync(quillmereCachePath(), { recursive: true })
  writeFileSync(resolveCacheFilePath('damaged'), '{"half":')
  expect(await readJson('damaged')).toBeNull()
  await writeJson('damaged', 'new')
  const kept = readdirSync(quillmereCachePath()).find((name) => name.startsWith('damaged.'))
  expect(readFileSync(join(quillmereCachePath(), kept!), 'utf8')).toBe('{"half":')

  // Skip this on Windows, where most users may not create symbolic links.
  if (process.platform === 'win32') return
  symlinkSync('loop', resolveCacheFilePath('loop'))
  await expect(readJson('loop')).rejects.toThrow('ELOOP')
})

test('a document survives a kill at any moment', async () => {
  const module = new URL('cache.ts', import.meta.url).href
  const script = `
    const { writeJson } = await import(${JSON.stringify(module)})
    for (let n = 1; ; n++) { await writeJson('big', Array(60_000).fill(n)); if (n === 3) console.log('writing') }`
  await writeJson('big', [0])
  for (const moment of [0, 7, 15, 24]) {
    const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
      cwd: import.meta.dirname,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    await once(child.stdout, 'data')
    await pause(moment)
    child.kill('SIGKILL')
    await once(child, 'exit')
    const value = (await readJson('big')) as number[]
    expect(value).toHaveLength(60_000)
    expect(new Set(value).size).toBe(1)
    expect(readdirSync(quillmereCachePath())).toEqual(['big'])
  }
  await removeUnfinished()
  expect(readdirSync(quillmereUnfinishedPath())).toEqual([])
})

test('a list goes on without being written anew, and its file is whole again after a while', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const file = resolveCacheFilePath('list')
  const onDisk = () => JSON.parse(readFileSync(file, 'utf8'))
  expect(await writeListEnd('list', 1, ['b'])).toBe(false)
  await writeJson('list', ['a', 'b'])
  expect(await writeListEnd('list', 2, ['c'])).toBe(true)
  appendFileSync(`${file}.news`, '\n{"cut o')
  expect(await writeListEnd('list', 1, ['B', 'c', 'd'])).toBe(true)
  expect([onDisk(), await readJson('list')]).toEqual([
    ['a', 'b'],
    ['a', 'B', 'c', 'd'],
  ])
  vi.runAllTimers()
  expect(await readJson('list')).toEqual(['a', 'B', 'c', 'd'])
  expect([onDisk(), readdirSync(quillmereCachePath())]).toEqual([['a', 'B', 'c', 'd'], ['list']])

  await writeListEnd('list', 0, ['new'])
  // Simulate a write by an older version, which does not know the journal. The journal's old entries must be ignored
  // then.
  writeFileSync(file, '["other"]')
  expect(await readJson('list')).toEqual(['other'])
})

test('a kill at any moment takes no record from a list', async () => {
  const module = new URL('cache.ts', import.meta.url).href
  const script = `
    const later = setTimeout
    globalThis.setTimeout = (work, ms) => later(work, ms / 1000)
    const { readJson, writeListEnd } = await import(${JSON.stringify(module)})
    for (let n = (await readJson('list')).length; ; n++) if (await writeListEnd('list', n, [n])) console.log(n)`
  await writeJson('list', [0])
  for (const records of [1, 8, 30, 75]) {
    const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
      cwd: import.meta.dirname,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    let told = ''
    for await (const text of child.stdout) {
      told += text
      if (told.split('\n').length > records) child.kill('SIGKILL')
    }
    const list = (await readJson('list')) as number[]
    expect(list).toEqual(list.map((_, place) => place))
    expect(list.length).toBeGreaterThan(Number(told.trim().split('\n').at(-1)))
  }
})
