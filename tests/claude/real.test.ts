// The real Claude Code CLI with a scripted model service.
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { listener } from '../codex/session.ts'
import { startModelService } from './model-service.ts'
import { claudeProgram, makeFolder, openSession } from './session.ts'

let service: Awaited<ReturnType<typeof startModelService>>
beforeAll(async () => {
  service = await startModelService()
})
afterAll(() => service.close())

function openReal() {
  const root = makeFolder()
  const env = { PATH: process.env.PATH, HOME: join(root, 'home'), TMPDIR: join(root, 'tmp'), ...service.env }
  const open = () => openSession({ root, env, command: (args) => [claudeProgram, ...args] })
  return { open, file: (name: string) => join(root, 'tree', name) }
}

/** Writes into a file for as long as it lives. */
const ticking = '@run while :; do echo tick >> ticks; sleep 0.05; done'
const sizeOf = (path: string) => (existsSync(path) ? statSync(path).size : 0)
async function isQuiet(path: string) {
  const size = sizeOf(path)
  await pause(300)
  return sizeOf(path) === size
}
async function until(holds: () => boolean) {
  while (!holds()) await pause(20)
}

test('a turn changes files, the next one goes on with it, and so does another session', async () => {
  const { open, file } = openReal()
  const first = open()
  await first.start()
  const prompt = '@say Before.\n@run echo hi > made.txt\n@agent @say Inner words.\n@say After.'
  expect((await first.runTurn(prompt, 'full-access')).finalMessage).toBe('Before.After.')
  expect(readFileSync(file('made.txt'), 'utf8')).toBe('hi\n')
  await first.runTurn('@say Second.', 'full-access')
  expect(JSON.stringify(service.requests.at(-1))).toContain('Before.')
  const second = open()
  await second.start(first.threadId)
  await second.runTurn('@say Third.', 'full-access')
  expect(JSON.stringify(service.requests.at(-1))).toContain('Second.')
})

test.each([
  ['at once', '@hang', () => true],
  ['while text streams', '@say Text.\n@hang', (seen: ReturnType<typeof listener>) => seen.streamed !== ''],
  ['while a command runs', ticking, undefined],
  ['while a sub-agent works', `@agent ${ticking}`, undefined],
])('stop %s', async (_, prompt, moment) => {
  const { open, file } = openReal()
  const session = open()
  await session.start()
  const seen = listener()
  const turn = session.runTurn(prompt, 'full-access', seen.callbacks)
  turn.catch(() => {})
  await until(() => (moment ? moment(seen) : sizeOf(file('ticks')) > 0))
  const stops = await Promise.all([session.cancelTurn(), session.cancelTurn()])
  expect(stops).toEqual(Array(2).fill({ ok: true, stopped: true }))
  expect(await isQuiet(file('ticks'))).toBe(true)
  await expect(turn).rejects.toThrow('Claude Code turn cancelled by user.')
  expect(session.turnStatus()).toMatchObject({
    running: false,
    lastTerminalRuntime: { phase: 'cancelled' },
  })
})
