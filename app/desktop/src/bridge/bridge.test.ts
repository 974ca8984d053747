import { expect, test } from 'vitest'
import type { AllHandlers, Caller, DesktopBridge } from './contract.ts'
import { dispatch } from './dispatch.ts'
import type { MainMessage, PageMessage } from './message.ts'
import { createBridge } from './page.ts'

/** Connects the page's side of the bridge directly with the main process's side. Messages are converted to JSON and
 * back, as between the real processes. */
function connect(handlers: { [G in keyof AllHandlers]?: Partial<AllHandlers[G]> }): DesktopBridge {
  const info = { platform: 'linux', version: '1.2.3', appInfo: { version: '1.2.3', gitCommit: '01234567' } }
  const toPage = (message: MainMessage) => receive(JSON.parse(JSON.stringify(message)))
  const caller = { push: (event: string, value: unknown) => toPage({ event, value }) } as Caller
  const { bridge, receive } = createBridge(info, (message) => {
    const { id, op, args }: PageMessage = JSON.parse(JSON.stringify(message))
    void dispatch(handlers as AllHandlers, caller, op, args).then(
      (value) => toPage({ id, value }),
      (error) => toPage({ id, error: error.message }),
    )
  })
  return bridge
}

test('a request reaches its handler, and its failure comes back in the same words', async () => {
  const bridge = connect({
    cache: {
      readJson: (_, key) => ({ key }),
      deleteJson: () => {
        throw new Error('No „room“ left\u2028on "disk"')
      },
    },
  })
  expect(await bridge.cache.readJson('a/ü')).toEqual({ key: 'a/ü' })
  await expect(bridge.cache.deleteJson('a')).rejects.toThrow(/^No „room“ left\u2028on "disk"$/)
})

test('what JSON has no form for is left out, or is a document that cannot be written', async () => {
  const told: unknown[] = []
  const bridge = connect({
    filesystem: { selectDirectory: (_, options = { defaultPath: 'none' }) => options.defaultPath ?? '' },
    log: { event: (_, event) => told.push(event) > 0 },
  })
  expect(await bridge.filesystem.selectDirectory(undefined)).toBe('none')
  expect(await bridge.cache.writeJson('a', 1n)).toBe(false)
  expect(told).toMatchObject([
    { level: 'warn', event: 'write_json_finished', details: { key: 'a', ok: false } },
  ])
})

test.each(['cache', 'cache.constructor', 'constructor.name', 'updates.onState', '__proto__.toString', ''])(
  'the name "%s" reaches nothing',
  (op) =>
    expect(dispatch({ cache: {} } as AllHandlers, { push() {} }, op, [])).rejects.toThrow('knows no request'),
)

test('each subscription ends by itself, also when two share one callback', async () => {
  const seen: unknown[] = []
  const state = { status: 'idle' } as never
  const bridge = connect({
    updates: {
      getState(caller) {
        caller.push('updates.onState', state)
        seen.push('asked')
        return state
      },
    },
  })
  const callback = (value: unknown) => seen.push(value)
  const [first, second] = [bridge.updates.onState(callback), bridge.updates.onState(callback)]
  await bridge.updates.getState()
  first()
  first()
  await bridge.updates.getState()
  second()
  await bridge.updates.getState()
  expect(seen).toEqual([state, state, 'asked', state, 'asked', 'asked'])
})
