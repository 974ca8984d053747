import { createRoot } from 'solid-js'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { forgetModules } from '../lib/testing/forget-modules.ts'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { openDocument } from './document.ts'

let { bridge, files } = installMemoryBridge()
beforeEach(() => {
  ;({ bridge, files } = installMemoryBridge())
})

const open = (quietMs?: number) =>
  createRoot((close) => ({
    close,
    ...openDocument<string[]>({
      key: 'names',
      parse: (stored) => (Array.isArray(stored) ? stored : null),
      empty: [],
      quietMs,
    }),
  }))
const add = (name: string) => (names: string[]) => [...names, name]
const onDisk = () => JSON.parse(files.get('names') ?? 'null')

test('a change made while the file is being read is applied to what it held', async () => {
  files.set('names', '["stored"]')
  const names = open()
  const loading = names.load()
  names.change(add('early'))
  expect(names.value()).toEqual(['early'])
  await loading
  expect(names.value()).toEqual(['stored', 'early'])
  expect(await names.save()).toBe(true)
  expect(onDisk()).toEqual(['stored', 'early'])
})

test('a burst of changes costs a few writes and leaves the newest value', async () => {
  const write = vi.spyOn(bridge.cache, 'writeJson')
  const names = open()
  for (let index = 0; index < 1000; index++) names.change(add(String(index)))
  expect(await names.save()).toBe(true)
  expect(onDisk()).toHaveLength(1000)
  expect(write.mock.calls.length).toBeLessThan(4)
})

test('what changes during a write is on its way before the page ends', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  onTestFinished(() => void vi.unstubAllGlobals())
  forgetModules()
  const { createRoot } = await import('solid-js')
  const { openDocument } = await import('./document.ts')
  const sent: unknown[] = []
  vi.spyOn(bridge.cache, 'writeJson').mockImplementation((_, value) => {
    sent.push(value)
    // Never resolve, because the page is closed before the response arrives.
    return new Promise(() => {})
  })
  const name = createRoot(() => openDocument<string>({ key: 'name', parse: String, empty: '' }))
  await name.load()
  name.change(() => 'first')
  await vi.waitFor(() => expect(sent).toEqual(['first']))
  name.change(() => 'second')
  page.dispatchEvent(new Event('beforeunload'))
  expect(sent).toEqual(['first', 'second'])
})

test('after a failed read nothing is written until another read succeeds', async () => {
  files.set('names', '["stored"]')
  const read = vi.spyOn(bridge.cache, 'readJson').mockRejectedValueOnce(new Error('busy'))
  const names = open()
  names.change(add('first'))
  expect(await names.save()).toBe(false)
  expect([onDisk(), names.value(), names.isUnreadable()]).toEqual([['stored'], ['first'], true])
  names.change(add('second'))
  expect(await names.save()).toBe(true)
  expect([onDisk(), names.isUnreadable()]).toEqual([['stored', 'first', 'second'], false])
  expect(read.mock.calls.length).toBeGreaterThan(1)
})

test('a refused write goes out with the next change', async () => {
  vi.spyOn(bridge.cache, 'writeJson').mockResolvedValueOnce(false)
  const names = open(10_000)
  names.change(add('first'))
  expect(await names.save()).toBe(false)
  names.change(add('second'))
  expect(onDisk()).toBeNull()
  expect(await names.save()).toBe(true)
  expect(onDisk()).toEqual(['first', 'second'])
})

test('while the disk is full a write is tried again and again', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const write = vi.spyOn(bridge.cache, 'writeJson').mockResolvedValue(false)
  const names = open()
  names.change(add('first'))
  await vi.advanceTimersByTimeAsync(60_000)
  expect([names.isUnsaved(), onDisk()]).toEqual([true, null])
  write.mockRestore()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([names.isUnsaved(), onDisk()]).toEqual([false, ['first']])
})

test('a text that grows is written every now and then, and with whatever else changes', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const write = vi.spyOn(bridge.cache, 'writeJson')
  const names = open(100)
  await names.load()
  for (let piece = 0; piece < 50; piece++) {
    names.change(add('piece'), 3000)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(write).toHaveBeenCalledTimes(1)
  names.change(add('more'))
  await vi.advanceTimersByTimeAsync(100)
  expect(onDisk()).toHaveLength(51)
})
