import { expect, test } from 'vitest'
import { createKeyedChain, createLatest, createStaleGuard } from './concurrency.ts'

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

test('work for one key keeps its order, a failure stops nothing, other keys do not wait', async () => {
  const chain = createKeyedChain()
  const seen: string[] = []
  const slow = chain('a', async () => {
    await pause(20)
    seen.push('a1')
    throw new Error('no')
  })
  const next = chain('a', () => seen.push('a2'))
  const other = chain('b', () => seen.push('b'))
  await expect(slow).rejects.toThrow('no')
  await Promise.all([next, other])
  expect(seen).toEqual(['b', 'a1', 'a2'])
})

test('of the values that wait only the newest is worked on, and all who waited are answered', async () => {
  const seen: number[] = []
  const save = createLatest(async (value: number) => {
    await pause(5)
    seen.push(value)
    if (value === 9) throw new Error('full')
  })
  await Promise.all([1, 2, 3, 4].map(save))
  expect(seen).toEqual([1, 4])
  const failing = save(9)
  const after = save(10)
  await expect(failing).rejects.toThrow('full')
  await after
  expect(seen).toEqual([1, 4, 9, 10])
})

test('only the newest ticket counts', () => {
  const tickets = createStaleGuard()
  const first = tickets.begin()
  const second = tickets.begin()
  expect([first(), second()]).toEqual([false, true])
  tickets.cancel()
  expect(second()).toBe(false)
})
