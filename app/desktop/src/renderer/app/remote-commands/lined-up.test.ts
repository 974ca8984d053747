// Randomised test: prompts are typed and remote commands arrive while turns fail or are stopped, and the page and the
// application are closed at random moments. At the end, the test compares what ran with the cloud, the conversation and
// the queue. Set LINED_UP_SEEDS=3,4,5 and LINED_UP_STEPS=200 for other and longer runs.
import { beforeEach, expect, onTestFailed, test, vi } from 'vitest'
import { listTaskMessages } from '../../conversation/message-api.ts'
import { hurry, useCloud } from '../../lib/testing/signed-in.ts'
import { openWork, seedTasks } from '../prompts/testing/open-work.ts'

const kit = useCloud()
beforeEach(hurry)
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
const seeds = (process.env.LINED_UP_SEEDS ?? '1,2,3').split(',').map(Number)
const steps = Number(process.env.LINED_UP_STEPS ?? 40)

const FAILURE = 'No space left.'
const CLOSED = 'Quillmere was closed while the agent was working.'

interface Command {
  id: string
  text: string
  /** IDs of the remote commands whose failure the sender could know of when sending this one. */
  knownFailures: string[]
}

test.each(seeds)(
  'each prompt and command runs once and in order, or its sender learns why not (%i)',
  async (seed) => {
    let state = seed * 7919
    const below = (count: number) => {
      state = (state * 48271) % 2147483647
      return state % count
    }
    const oneOf = <Value>(values: readonly Value[]) => values[below(values.length)]!
    const ada = kit.person()
    const [task] = await seedTasks(ada, 'one')
    const { id: taskId, projectId, workflowId } = task!
    const opened = await openWork(kit, ada, [task!])
    let work: Awaited<ReturnType<typeof opened.reload>> = opened
    const { agents } = opened
    const ended = new Set<string>()
    const running = () => agents.turns.filter(({ turnId }) => !ended.has(turnId))
    const statusOf = (id: string) => kit.cloud.commands().find((command) => command.id === id)
    const commands: Command[] = []
    const typed: string[] = []
    const removed: string[] = []
    const story: string[] = []
    onTestFailed(() => console.error(story.join('\n')))
    let count = 0
    /** Remote commands that the page had taken from the cloud when it was closed, but not yet stored. The cloud
     * delivers them again later. */
    const lost = new Set<string>()
    const noteLost = () => {
      const known = [...kit.main.files.values()].join()
      for (const { id, status } of kit.cloud.commands())
        if (status === 'claimed' && !known.includes(id)) lost.add(id)
    }

    const actions = {
      type() {
        const text = `#${++count} typed`
        typed.push(text)
        work.type(text)
      },
      command() {
        const text = `#${++count} command`
        const knownFailures = commands
          .map(({ id }) => id)
          .filter((id) => statusOf(id)?.status === 'command_failed')
        commands.push({ id: kit.cloud.sendCommand({ taskId, prompt: text }), text, knownFailures })
      },
      end(result: object = { finalMessage: 'Done.' }) {
        const turn = running()[0]
        if (!turn) return
        ended.add(turn.turnId)
        turn.end(result)
      },
      fail: () => actions.end({ ok: false, error: FAILURE }),
      async stop() {
        for (const { turnId } of running()) ended.add(turnId)
        await work.act(work.prompts.stopActivePrompt)
      },
      'send now'() {
        const [request] = work.prompts.queueOf(taskId)
        if (request) work.act(() => work.prompts.sendQueuedTaskRequestNow(taskId, request.id))
      },
      remove() {
        const queue = work.prompts.queueOf(taskId)
        if (!queue.length) return
        const { id, visibleBody } = oneOf(queue)
        removed.push(visibleBody)
        work.act(() => work.prompts.removeQueuedTaskRequest(taskId, id))
      },
      async reload() {
        work = await opened.reload(below(2) === 0)
        noteLost()
      },
      async restart() {
        for (const { turnId } of running()) ended.add(turnId)
        work = await opened.restart(below(2) === 0)
        noteLost()
      },
      'lose the network'() {
        kit.cloud.answer('POST /remote-commands/sync', { status: 503 }, 1 + below(3))
      },
    }
    const often = ['type', 'command', 'command', 'command', 'end', 'end', 'end'] as const
    const names = [...often, ...(Object.keys(actions) as (keyof typeof actions)[])]
    for (let step = 0; step < steps; step++) {
      const name = oneOf(names)
      story.push(`${name} ${count}`)
      await actions[name]()
      await pause(below(3) * below(400))
    }

    story.push('all calms down')
    kit.cloud.calm()
    kit.cloud.endPresence(ada.user.email)
    const isDone = ({ id }: Command) => /finished|failed/.test(statusOf(id)?.status ?? '')
    await vi.waitUntil(
      () => {
        actions.end()
        const [next] = work.prompts.queueOf(taskId)
        if (next && work.prompts.waitsForUser(taskId)) actions['send now']()
        return !next && !running().length && !work.phase() && commands.every(isDone)
      },
      { timeout: 60_000, interval: 20 },
    )
    const faults: string[] = []
    const runs = agents.turns.map(({ request }) => request.prompt)
    const shown = work.page.agent.messagesForTask(taskId)
    const texts = [...typed, ...commands.map(({ text }) => text)]
    for (const text of texts) {
      const times = runs.filter((prompt) => prompt === text).length
      if (times > 1) faults.push(`${text} ran ${times} times`)
      const messages = work.page.agent.allMessages(taskId).filter(({ body }) => body === text)
      const isRemoved = removed.includes(text)
      if (messages.length > 1 || (!messages.length && !isRemoved))
        faults.push(`${text} is shown ${messages.length} times`)
      if (!messages[0]?.discarded) continue
      if (times) faults.push(`${text} ran and is marked as not sent`)
      if (agents.turns.some(({ request }) => JSON.stringify(request).includes(text)))
        faults.push(`An agent has read ${text}, which was not sent`)
    }
    for (const [index, { id, text, knownFailures }] of commands.entries()) {
      const { status, errorMessage } = statusOf(id)!
      const run = runs.indexOf(text)
      if (status === 'command_finished' && run < 0) faults.push(`${text} counts as finished`)
      for (const before of commands.slice(0, index)) {
        if (lost.has(before.id) || lost.has(id)) continue
        const runBefore = runs.indexOf(before.text)
        if (run >= 0 && runBefore > run) faults.push(`${text} ran before ${before.text}`)
        const reason = statusOf(before.id)?.errorMessage ?? ''
        if (run >= 0 && [FAILURE, CLOSED].includes(reason) && !knownFailures.includes(before.id))
          faults.push(`${text} ran after ${before.text}, which had failed`)
      }
      if (status === 'command_failed' && !errorMessage) faults.push(`${text} failed without a reason`)
    }
    const { items } = await listTaskMessages(ada.session.token, projectId, workflowId, taskId, {
      limit: 100,
      cursor: null,
    })
    for (const { body } of items)
      if (shown.some((message) => message.discarded && message.body === body))
        faults.push(`The cloud has ${body}, which was not sent`)
    expect(faults).toEqual([])
  },
)
