import { expect, test, vi } from 'vitest'
import { callApi } from '../../cloud/records.ts'
import { useCloud } from '../../lib/testing/signed-in.ts'
import { openWork, seedTasks } from './testing/open-work.ts'

const kit = useCloud()
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
function random(seed: number) {
  let state = seed
  return () => {
    state = (state * 1103515245 + 12345) % 2147483648
    return state / 2147483648
  }
}
const seeds = process.env.SEEDS ? process.env.SEEDS.split(',').map(Number) : [1, 2, 3, 4]
test.each(seeds)(
  'seed %d',
  async (seed) => {
    const next = random(seed * 7919 + 13)
    const ada = kit.person()
    const tasks = await seedTasks(ada, 'one')
    const { id, projectId, workflowId } = tasks[0]!
    const path = `/projects/${projectId}/workflows/${workflowId}/tasks/${id}/messages`
    const first = await openWork(kit, ada, tasks)
    let page: Awaited<ReturnType<typeof first.reload>> = first
    const { agents, events } = first
    const typed: string[] = []
    const replaced = new Set<string>()
    const done = new Set<object>()
    const said = new Map<string, string>()
    const log: string[] = []
    const killed = new Set<string>()
    const running = () => agents.turns.filter((turn) => !done.has(turn)).at(-1)
    let posted = 0
    const steps = Number(process.env.STEPS ?? 40)
    for (let step = 0; step < steps; step++) {
      const choice = next()
      if (choice < 0.3) {
        const text = `p${typed.length}`
        typed.push(text)
        log.push(`type ${text}`)
        page.type(text)
      } else if (choice < 0.5) {
        const turn = running()
        const piece = `${Math.floor(next() * 1000)} `
        log.push(`say ${turn?.request.prompt} ${piece}`)
        if (turn) said.set(turn.request.prompt, (said.get(turn.request.prompt) ?? '') + piece)
        turn?.say(piece)
      } else if (choice < 0.65) {
        const turn = running()
        if (turn) {
          done.add(turn)
          const ok = next() < 0.7
          log.push(`end ${turn.request.prompt} ${ok}`)
          turn.end(
            ok
              ? { finalMessage: `answer ${turn.request.prompt}` }
              : { ok: false, error: `no ${turn.request.prompt}` },
          )
        }
      } else if (choice < 0.75) {
        const queue = page.queue()
        if (page.phase() && page.phase() !== 'stopping') {
          for (const text of queue.slice(0, -1)) replaced.add(text)
          log.push(`stop ${page.phase()} queue ${queue}`)
          {
            const turn = running()
            if (turn) done.add(turn)
            void page.act(page.road.stopActivePrompt)
          }
        }
      } else if (choice < 0.82) {
        log.push('reload')
        page = await page0(next() < 0.3 ? () => first.reload(true) : first.reload)
      } else if (choice < 0.85) {
        log.push('restart')
        for (const turn of agents.turns) {
          if (!done.has(turn)) killed.add(turn.request.prompt)
          done.add(turn)
        }
        page = await page0(next() < 0.5 ? () => first.restart(true) : first.restart)
      } else if (choice < 0.9) {
        const [head] = page.road.queueOf(id)
        if (head?.waitsForUser) {
          log.push(`send ${head.visibleBody}`)
          page.act(() => page.road.sendQueuedTaskRequestNow(id, head.id))
        }
      } else if (choice < 0.95) {
        log.push('cut')
        kit.cloud.cut(`POST ${path}`)
      } else {
        const now = new Date().toISOString()
        const messages = [
          {
            id: `else${posted}`,
            role: 'user',
            author: 'E',
            body: `else${posted++}`,
            createdAt: '',
            createdAtIso: now,
          },
        ]
        const post = () => callApi(ada.session.token, 'POST', path, { messages })
        for (let isPosted = false; !isPosted; )
          isPosted = await post().then(
            () => true,
            () => false,
          )
      }
      if (next() < 0.5) await pause(next() * (next() < 0.1 ? 900 : 60))
    }
    log.push('settle')
    for (let quiet = 0, turns = 0; quiet < 8 && turns < 2000; turns++) {
      const turn = running()
      const [head] = page.road.queueOf(id)
      if (turn) {
        done.add(turn)
        turn.end({ finalMessage: `answer ${turn.request.prompt}` })
      } else if (!page.phase() && head?.waitsForUser)
        page.act(() => page.road.sendQueuedTaskRequestNow(id, head.id))
      quiet = turn || page.phase() || page.queue().length ? 0 : quiet + 1
      await pause(20)
    }
    const tell = () => [log.join('\n'), events.join(', '), page.bodies().join('\n')].join('\n---\n')
    const starts = events.filter((event) => event.startsWith('start ')).map((event) => event.slice(6))
    expect(new Set(starts).size, `twice\n${tell()}`).toBe(starts.length)
    const users = page.page.agent
      .allMessages(id)
      .filter(({ role, body }) => role === 'user' && body.startsWith('p'))
      .map(({ body }) => body)
    const lost = typed.filter((text) => !users.includes(text) && !replaced.has(text))
    expect(lost, `lost\n${tell()}`).toEqual([])
    expect(new Set(users).size, `shown twice\n${tell()}`).toBe(users.length)
    const inCloud = async () =>
      (await callApi<{ items: { body: string }[] }>(
        ada.session.token,
        'GET',
        `${path}?limit=100`,
      ))!.items.map(({ body }) => body)
    const here = () => page.page.agent.allMessages(id).map(({ body }) => body)
    await page.history.loadRecentMessages(tasks[0])
    await vi.waitFor(async () => expect(await inCloud(), `cloud\n${tell()}`).toEqual(here()), {
      timeout: 4000,
      interval: 100,
    })
    await page.page.agent.save()
    const file = JSON.parse(kit.main.files.get(`users/${ada.user.id}/task-agent-messages/${id}.json`)!) as {
      body: string
    }[]
    expect(file.map(({ body }) => body)).toEqual(here())
    expect(page.page.requestQueue.all()).toEqual([])
    // What was said to a prompt is there, but for late words after a stop.
    for (const [prompt, text] of said) {
      const whole = here().some((body) => body === `answer ${prompt}`)
      const rest = page.page.agent.allMessages(id)
      const answer =
        rest
          .slice(rest.findIndex(({ body }) => body === prompt) + 1)
          .find(({ role, body }) => role === 'assistant' || /^p\d/.test(body))?.body ?? ''
      if (!whole && !killed.has(prompt) && !answer.startsWith('p') && !text.trim().startsWith(answer.trim()))
        throw new Error(`hole in ${prompt}: "${answer}" of "${text}"\n${tell()}`)
    }
  },
  60_000,
)

async function page0<P>(open: () => Promise<P>) {
  const page = await open()
  await pause(5)
  return page
}
