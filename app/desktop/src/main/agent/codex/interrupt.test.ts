import { expect, test } from 'vitest'
import { interruptAgents } from './interrupt.ts'
import { JsonRpcTimeout } from './rpc.ts'
import { CodexWork } from './work.ts'

const root = { threadId: 'thread', turnId: 'turn' }
const inactive = new Error('no active turn to interrupt')

test.each<{
  name: string
  begun?: boolean
  command?: boolean
  interrupt?: (work: CodexWork, nth: number) => void
  clean?: (work: CodexWork) => void
  interrupts?: number
  quiet: boolean
}>([
  { name: 'a running turn', begun: true, quiet: true },
  {
    name: 'a turn that is about to begin is asked twice',
    interrupt: (work, nth) => {
      if (nth > 1) return
      setTimeout(() => work.follow('turn/started', root), 5)
      throw inactive
    },
    interrupts: 2,
    quiet: true,
  },
  {
    name: 'an interrupt that is never answered',
    begun: true,
    interrupt: () => {
      throw new JsonRpcTimeout()
    },
    quiet: false,
  },
  {
    name: 'a command that ends when asked to',
    begun: true,
    command: true,
    clean: (work) => void work.follow('item/completed', command),
    quiet: true,
  },
  {
    name: 'a refusal to end a command',
    begun: true,
    command: true,
    clean: () => {
      throw new Error('unknown method')
    },
    quiet: false,
  },
])('$name', async ({ begun, command: runs, interrupt, clean, interrupts = 1, quiet }) => {
  const work = new CodexWork()
  if (begun) work.follow('turn/started', root)
  if (runs) work.follow('item/started', command)
  const asked: string[] = []
  const request = async (method: string) => {
    asked.push(method)
    if (method !== 'turn/interrupt') return clean?.(work)
    interrupt?.(work, asked.length)
    work.follow('turn/completed', root)
  }
  expect(await interruptAgents({ request, work, root, agents: () => [], log: () => {} })).toBe(quiet)
  expect(asked.filter((method) => method === 'turn/interrupt')).toHaveLength(interrupts)
})
const command = { ...root, item: { type: 'commandExecution', id: 'command' } }
