// Sends prompts, stops turns, and changes the effort level, the instructions and the permission mode in a random order.
// Some shell commands are left running. Others end later, and the agent reports that on its own. Each prompt must get
// its own answer, each report may arrive only once, and no process may outlive its task.
import { setTimeout as pause } from 'node:timers/promises'
import type { AgentTaskTurnRequest } from '@quillmere/domain/agent-turn'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { expect } from 'vitest'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'
import { isQuiet, type openTurns, processesOf, until } from './agent-turns.ts'

declare const quillmere: DesktopBridge

/** Seed of the random numbers. Each failure message contains it, so that the same steps can be repeated. */
const stormSeed = Number(process.env.STORM_SEED) || Date.now() % 100_000
const steps = Number(process.env.STORM_STEPS) || 8

/** Returns a random number generator (Mulberry32) that yields the same numbers for the same seed. */
function randomFrom(state: number) {
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let t = Math.imul(state ^ (state >>> 15), 1 | state)
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t
    return ((t ^ (t >>> 14)) >>> 0) / 4_294_967_296
  }
}

/** Runs the random steps in one task. `leave` returns a step of the scripted model that leaves a shell command running.
 * `report` is for agents that can start turns on their own: it returns a step that runs a command, after whose end the
 * agent says the given words. */
export async function storm(
  turns: Pick<Awaited<ReturnType<typeof openTurns>>, 'app' | 'makeTask'>,
  number: number,
  leave: (command: string) => string,
  permissionModes: AgentPermissionMode[],
  report = (_seconds: number, _words: string) => '',
): Promise<void> {
  const random = randomFrom(stormSeed + number * 7919)
  const pick = <Value>(...values: Value[]) => values[Math.floor(random() * values.length)]!
  const { id, run, stop, file, seen, status } = turns.makeTask(`storm-${number}`)
  /** Sends a prompt. The agent may be busy with a turn that it has started on its own: then sends the prompt again, as
   * the page does. */
  async function ask(prompt: string, more: Partial<AgentTaskTurnRequest>) {
    for (;;) {
      const result = await run(prompt, more)
      if (!result.mustWait) return result
      await pause(50)
    }
  }
  /** Removes reports from an answer. A report that arrives at the same time as a prompt becomes a part of the prompt's
   * answer. */
  const withoutReports = (text = '') => text.replace(/Report \d+-\d+\.\s*/g, '').trim()
  const story: string[] = []
  const told = () => `STORM_SEED=${stormSeed}\n${story.join('\n')}`
  let threadId: string | undefined
  for (let step = 0; step < steps; step++) {
    const more: Partial<AgentTaskTurnRequest> = {
      threadId,
      thinkingLevel: pick('xhigh', 'xhigh', 'max'),
      permissionMode: pick(...permissionModes),
      projectRules: pick(undefined, undefined, 'Speak of herons.'),
    }
    const work = pick(
      '',
      `${leave(`while :; do date +%s%N > served-${step}; sleep 0.05; done`)}\n`,
      '@run sleep 0.2\n',
      `${report(random() * 2, `Report ${number}-${step}.`)}\n`,
      `${report(random() * 2, `Report ${number}-${step}.`)}\n`,
      '@fail 402\n',
    )
    const stopAfter = pick(undefined, undefined, 0, 30, 300, 900)
    story.push(JSON.stringify({ step, work, stopAfter, ...more }))
    const answer = `Answer ${number}-${step}.`
    const turn = ask(`${work}@say ${answer}`, more)
    if (stopAfter !== undefined) {
      await pause(stopAfter)
      await stop()
    }
    const result = await turn
    threadId = result.threadId ?? threadId
    if (result.ok) expect(withoutReports(result.finalMessage), told()).toBe(answer)
    else expect(work.startsWith('@fail') || stopAfter !== undefined, `${result.error}\n${told()}`).toBe(true)
  }
  const calm = await ask('@say Calm.', { threadId })
  expect(withoutReports(calm.finalMessage), told()).toBe('Calm.')
  await until(async () => (await status()).running === false)
  const reports = (await seen()).text.match(/Report \d+-\d+\./g) ?? []
  expect(reports.length, told()).toBe(new Set(reports).size)
  await turns.app.page.evaluate((id) => quillmere.work.end(id), id)
  await until(() => processesOf(id).length === 0)
  const served = Array.from({ length: steps }, (_, step) => isQuiet(file(`served-${step}`)))
  expect(await Promise.all(served), told()).not.toContain(false)
}
