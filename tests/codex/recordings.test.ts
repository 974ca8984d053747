// Recordings of Codex, replayed to the real session code. If two versions of Codex differ, there is a recording of
// each.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { CodexAppServerSession } from '../../app/desktop/src/main/agent/codex/session.ts'
import { dailyLogPath } from '../../app/desktop/src/main/shell/log.ts'
import { listener, makeFolder, openSession, playRecording } from './session.ts'

let session: CodexAppServerSession
afterEach(() => session.dispose())

const threeFiles = 'The collaborator found one file.'
const noBalance = 'insufficient_balance'

test.each<{ name: string; answer?: string; error?: string; lines?: string[]; agents?: number }>([
  {
    name: 'plain-answer',
    answer: 'The project is a small sample with one **README** file.\n\nNothing needs to change.',
    lines: ['Codex turn started.', 'Codex is working on this request.', 'Receiving assistant response...'],
  },
  {
    name: 'two-messages',
    answer: 'First I look at the files.\n\nThere is one file,\n\nand it is a README.',
  },
  { name: 'stream-cut-retry', answer: 'The whole answer.', lines: ['Receiving assistant response...'] },
  { name: 'reasoning', answer: 'Here is the answer.', lines: ['Reasoning through the task...'] },
  {
    name: 'command-run',
    lines: [
      "Started command: /bin/bash -lc 'echo hello > made.txt; ls; git status --short'.",
      'Codex updated the working diff.',
    ],
  },
  { name: 'subagent', answer: threeFiles, agents: 2 },
  { name: 'subagent-v1', answer: threeFiles, agents: 2 },
  { name: 'subagent-outlives-root', answer: 'The collaborator goes on.', agents: 2 },
  // No event says that this sub-agent has finished, so the session has to ask Codex for its state.
  { name: 'subagent-message', answer: 'All done.', agents: 2 },
  { name: 'error-402', error: noBalance, lines: [`Reconnecting... 1/5: ${noBalance}`] },
  { name: 'elicitation', answer: 'Asked.' },
])('$name', async ({ name, answer, error, lines = [], agents = 1 }) => {
  for (const version of ['', '0.177.4/']) {
    if (version && !newerVersions.includes(name)) continue
    session = playRecording(version + name)
    await session.start()
    const { callbacks, ...seen } = listener()
    const turn = session.runTurn('Hi', callbacks)
    if (error) await expect(turn).rejects.toMatchObject({ message: error })
    else {
      const result = await turn
      if (answer) expect(result.finalMessage).toBe(answer)
      expect(result.events.at(-1)).toBe('turn completed')
    }
    expect(seen.lines.map(({ message }) => message)).toEqual(expect.arrayContaining(lines))
    // Only the activities in the states are shown in the bar below the conversation.
    const activities = seen.states.flatMap(({ activities }) => activities.map(({ message }) => message))
    expect(activities).toEqual(
      expect.arrayContaining(lines.filter((line) => line.startsWith('Reconnecting'))),
    )
    expect(seen.states.map(({ sequence }) => sequence)).toEqual(seen.states.map((_, index) => index + 1))
    const last = seen.states.at(-1)!
    expect(last.phase).toBe(error ? 'failed' : 'completed')
    expect(Object.values(last.agents).map(({ status }) => status)).toEqual(Array(agents).fill(last.phase))
    await session.dispose()
    if (answer) expect(readFileSync(dailyLogPath('quillmere'), 'utf8')).not.toContain(answer.slice(0, 25))
  }
})
const newerVersions = ['plain-answer', 'command-run', 'subagent', 'subagent-v1', 'error-402']

test('a saved thread is resumed', async () => {
  session = playRecording('resume')
  const lines: string[] = []
  const start = await session.start('saved', ({ message }) => lines.push(message))
  expect(start).toEqual({ restarted: false, resumed: true })
  expect(lines).toEqual([`Codex session resumed: ${session.threadId}`])
})

test('a second task waits for as long as the first Codex reads the past, and says so', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const cwd = join(makeFolder(), 'tree')
  const silent = () => openSession({ command: process.execPath, args: ['-e', 'process.stdin.resume()'], cwd })
  const first = silent()
  first.start().catch(() => {})
  session = silent()
  const heard: string[] = []
  session.start(undefined, ({ message }) => heard.push(message)).catch(() => {})
  while (!heard.length) {
    await vi.advanceTimersByTimeAsync(50)
    await new Promise(setImmediate)
  }
  await vi.advanceTimersByTimeAsync(120_000)
  expect(heard).toEqual([expect.stringMatching('reading its earlier conversations')])
  expect([first.isAlive(), session.isAlive()]).toEqual([true, false])
  vi.useRealTimers()
  await first.dispose()
  await vi.waitUntil(() => session.isAlive())
})

test('the end of a turn that got lost is read back', async () => {
  session = playRecording('plain-answer', 'turn/completed')
  await session.start()
  expect((await session.runTurn('Hi')).finalMessage).toContain('one **README** file')
})

test.each(['interrupt-stream', '0.177.4/interrupt-stream', 'interrupt-subagent', 'clean-terminals'])(
  'stop: %s',
  async (name) => {
    session = playRecording(name)
    await session.start()
    const seen = listener()
    const turn = session.runTurn('Hi', seen.callbacks)
    turn.catch(() => {})
    await seen.until(
      () => seen.streamed !== '' || seen.lines.some(({ message }) => /command|wait/.test(message)),
    )
    await Promise.all([session.cancelTurn(), session.cancelTurn()])
    await expect(turn).rejects.toThrow('Codex turn cancelled by user.')
    expect(session.turnStatus()).toMatchObject({
      running: false,
      lastTerminalRuntime: { phase: 'cancelled' },
    })
    expect(session.isAlive()).toBe(false)
  },
)
