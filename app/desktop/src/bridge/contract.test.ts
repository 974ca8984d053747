import { expect, test } from 'vitest'
import { contract, type DesktopBridge, type Handlers } from './contract.ts'

test('the table holds every operation and event', () => {
  const entries = Object.entries(contract)
    .filter(([group]) => !['session', 'cloud', 'work'].includes(group))
    .flatMap(([, group]) => Object.values(group))
  expect(entries.filter((entry) => entry.kind === 'request')).toHaveLength(87)
  expect(entries.filter((entry) => entry.kind === 'push')).toHaveLength(9)
})

test('both sides take their types from the table', () => {
  const page = (bridge: DesktopBridge) => {
    const answer: Promise<boolean> = bridge.cache.writeJson('a/b', 1)
    // @ts-expect-error a name that the table lacks
    bridge.cache.writeJsn('a/b', 1)
    return answer
  }
  const handlers: Handlers<'window'> = { toggleMaximize: () => true }
  // @ts-expect-error a handler for a name that the table lacks
  const wrong: Handlers<'window'> = { toggleMaximize: () => true, toggle: () => true }
  // @ts-expect-error an operation without a handler
  const lacking: Handlers<'window'> = {}
  expect([page, handlers, wrong, lacking]).toHaveLength(4)
})
