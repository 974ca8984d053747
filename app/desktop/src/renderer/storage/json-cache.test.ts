import { expect, test, vi } from 'vitest'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { deleteLocalJson, readLocalJson, userLocalKey, writeLocalJson, writeLocalList } from './json-cache.ts'

test('a user and each part make one segment of the key', () => {
  expect(userLocalKey('a/b c', 'projects.json')).toBe('users/a_b_c/projects.json')
  expect(userLocalKey('', 'lists', '项目/1')).toBe('users/anonymous/lists/_1')
})

test('reads give the fallback where there is nothing to use, and without the application', async () => {
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  globalThis.quillmere = undefined
  expect(await readLocalJson('a', text, 'fallback')).toBe('fallback')
  expect([await writeLocalJson('a', 'x'), await deleteLocalJson('a')]).toEqual([false, false])
  const { files } = installMemoryBridge()
  files.set('a', '5')
  expect(await readLocalJson('a', text, 'fallback')).toBe('fallback')
  expect(await writeLocalJson('a', 'stored')).toBe(true)
  expect(await readLocalJson('a', text, 'fallback')).toBe('stored')
})

test('of a list only the changed end is written, and all of it where its file has gone', async () => {
  const { bridge, files } = installMemoryBridge()
  const writeEnd = vi.spyOn(bridge.cache, 'writeListEnd')
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => ({ id }))
  let held: object[] = []
  for (const list of [[a, b], [a, b, c], [a, d, c], [a, d], [b]] as object[][]) {
    expect(await writeLocalList('list', list, held)).toBe(true)
    expect(JSON.parse(files.get('list')!)).toEqual(list)
    held = list
  }
  expect(writeEnd.mock.calls.map(([, start, items]) => [start, items.length])).toEqual([
    [2, 1],
    [1, 2],
    [2, 0],
  ])
  files.clear()
  expect(await writeLocalList('list', [b, a], held)).toBe(true)
  expect(JSON.parse(files.get('list')!)).toEqual([b, a])
})
