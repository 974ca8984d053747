import { expect, test } from 'vitest'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { deleteLocalJson, readLocalJson, userLocalKey, writeLocalJson } from './json-cache.ts'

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
