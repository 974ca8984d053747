// Randomised test of two users who take turns at one window while agents run, prompts are queued and drafts are
// written. At the end it compares each user's screen, files and cloud data with that user's actions. Set
// STORM_SEEDS=3,4,5 and STORM_STEPS=200 for other and longer runs.
import type { AuthSession, Task } from '@quillmere/domain/cloud-records'
import { beforeEach, expect, onTestFailed, test, vi } from 'vitest'
import { listTaskMessages } from '../conversation/message-api.ts'
import { hurry, useCloud } from '../lib/testing/signed-in.ts'
import { listQuickMessageMessages } from '../quick-messages/cloud-api.ts'
import { say } from '../quick-messages/testing/chats.ts'
import { openWork, seedTasks } from './prompts/testing/open-work.ts'

const kit = useCloud()
beforeEach(hurry)
/** In this test, a "place" is the ID of a task, or this key for the quick messages. */
const CHAT = 'chat'
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
const seeds = (process.env.STORM_SEEDS ?? '1,2,3').split(',').map(Number)
const steps = Number(process.env.STORM_STEPS ?? 40)

interface Person {
  name: string
  session: AuthSession
  tasks: Task[]
  /** Expected texts in the composers, by place. */
  drafts: Map<string, string>
  prompts: { text: string; place: string }[]
  /** Turns that agents have started without a prompt. */
  reports: { text: string; place: string }[]
}

test.each(seeds)('nothing of one user is lost or reaches the next one (%i)', async (seed) => {
  let state = seed * 7919
  const below = (count: number) => {
    state = (state * 48271) % 2147483647
    return state % count
  }
  const oneOf = <Value>(values: readonly Value[]) => values[below(values.length)]!
  const people: Person[] = []
  for (const name of ['ada', 'bob']) {
    const session = kit.person(name)
    people.push({
      name,
      session,
      tasks: await seedTasks(session, 'one', 'two'),
      drafts: new Map(),
      prompts: [],
      reports: [],
    })
  }
  let user = people[0]!
  const { agents, onSignOut, ...window } = await openWork(kit, user.session, user.tasks)
  let work: Awaited<ReturnType<typeof window.signIn>> | undefined
  const ended = new Set<string>()
  const answered = new Set<string>()
  const running = () => agents.turns.filter(({ request }) => !ended.has(request.prompt))
  /** Prompts whose answers the page does not show yet. */
  const late = new Set<string>()
  const story: string[] = []
  onTestFailed(() => console.error(story.join('\n')))
  let count = 0

  const placesOf = ({ tasks }: Person) => [...tasks.map(({ id }) => id), CHAT]
  /** Returns the ID of the task, or of the open chat. */
  const idOf = (place: string) => (place === CHAT ? work!.quickMessages.activeConversationId() : place)
  /** Returns what the page shows for a place. */
  function look(place: string) {
    const { page, bodies, queue, quickMessages: chats } = work!
    const { drafts } = page
    if (place !== CHAT) return { bodies: bodies(place), queue: queue(place), draft: drafts.textOf(place) }
    return {
      bodies: chats.activeMessages().map(({ role, body }) => `${role}: ${body}`),
      queue: chats.activeQueuedRequestPreviews().map(({ summary }) => summary),
      draft: drafts.textOf(chats.activeConversationId()),
    }
  }
  async function inCloud(place: string): Promise<string[]> {
    const { page, quickMessages } = work!
    const token = page.session.token()
    const task = user.tasks.find(({ id }) => id === place)
    const { items } = task
      ? await listTaskMessages(token, task.projectId, task.workflowId, place, { limit: 100, cursor: null })
      : await listQuickMessageMessages(token, quickMessages.activeConversationId(), null)
    return items.map(({ role, body }) => `${role}: ${body}`)
  }

  async function open(next: typeof work): Promise<void> {
    work = next
    const { quickMessages: chats } = next!
    await vi.waitUntil(chats.isLoaded)
    if (!chats.activeConversationId()) chats.startNewConversation()
    await chats.syncOpenChat()
  }
  async function signIn(next: Person): Promise<void> {
    user = next
    await open(await window.signIn(next.session, next.tasks))
    await seeAnswers()
  }
  async function seeAnswers(): Promise<void> {
    for (const prompt of late) {
      const { place } = [...user.prompts, ...user.reports].find(({ text }) => text === prompt) ?? {}
      if (!place) continue
      const isShown = () => look(place).bodies.includes(`assistant: Done: ${prompt}`)
      // If an agent's own turn ends while a prompt is being sent, its answer is shown after that of the prompt.
      const isWorking = () => running().some(({ request }) => request.id === idOf(place))
      await vi.waitUntil(() => isShown() || isWorking())
      if (isShown()) late.delete(prompt)
    }
  }
  const actions = {
    write() {
      if (!work) return
      const place = oneOf(placesOf(user))
      const text = `${user.name}#${++count} draft`
      user.drafts.set(place, text)
      work.page.drafts.write(idOf(place), text)
    },
    send(place = oneOf(placesOf(user))) {
      if (!work) return
      const text = `${user.name}#${++count}`
      if (place === CHAT) say(work.quickMessages, text)
      else {
        work.page.tasks.setActiveId(place)
        work.type(text)
      }
      user.drafts.delete(place)
      user.prompts.push({ text, place })
    },
    report() {
      if (!work) return
      const place = oneOf(placesOf(user))
      // In half of the cases, the agent starts its own turn while a prompt is being sent.
      if (below(2) === 0) actions.send(place)
      const text = `${user.name}#${++count}`
      user.reports.push({ text, place })
      agents.begin(idOf(place), text)
    },
    say: () => running().at(0)?.say(' word'),
    async answer() {
      const turn = running().at(0)
      if (!turn) return
      const { prompt } = turn.request
      ended.add(prompt)
      answered.add(prompt)
      late.add(prompt)
      turn.end({ finalMessage: `Done: ${prompt}` })
      if (work) await seeAnswers()
    },
    /** Signing out ends all running agents. */
    'sign out'() {
      if (!work) return
      for (const { request } of running()) ended.add(request.prompt)
      work.handleLogout()
      work = undefined
    },
    async 'lose the session'() {
      if (!work) return
      const { onSignOut, page } = work
      kit.cloud.answer('GET /me', { status: 401 })
      kit.cloud.answer('GET /projects', { status: 401 })
      void page.projects.refresh()
      await vi.waitUntil(() => onSignOut.mock.calls.length)
      kit.cloud.calm()
      work = undefined
    },
    'sign in': async () => work ?? (await signIn(oneOf(people))),
    async reload() {
      if (work) await open(await window.reload())
    },
  }
  await open({ ...window, onSignOut })

  const often = ['write', 'send', 'send', 'report', 'say', 'say', 'answer', 'sign in', 'sign in'] as const
  const names = [...often, 'sign out', 'lose the session', 'reload'] as const
  for (let step = 0; step < steps; step++) {
    const name = oneOf(names)
    story.push(`${name} (${user.name}${work ? '' : ', signed out'})`)
    await actions[name]()
    await pause(below(3) * below(300))
  }

  const faults: string[] = []
  for (const person of people) {
    actions['sign out']()
    await signIn(person)
    story.push(`${person.name} looks`)
    const { page, quickMessages } = work!
    const isRunning = () => running().some(({ request }) => request.prompt.startsWith(person.name))
    const isIdle = () =>
      !quickMessages.isSending() && person.tasks.every(({ id }) => !page.isTaskTurnRunningForTask(id))
    while (isRunning() || !isIdle()) {
      await actions.answer()
      await pause(10)
    }
    await seeAnswers()
    for (const place of placesOf(person)) {
      const name = `${person.name}'s ${person.tasks.find(({ id }) => id === place)?.title ?? place}`
      if (place !== CHAT) await page.agent.hydrateMessagesForTask(place)
      const { bodies, queue, draft } = look(place)
      await vi.waitFor(async () => expect(await inCloud(place), name).toEqual(bodies))
      if (draft !== (person.drafts.get(place) ?? ''))
        faults.push(`${name} has the draft "${draft}", not "${person.drafts.get(place)}"`)
      for (const { text, place: itsPlace } of person.prompts) {
        const times = bodies.filter((body) => body === `user: ${text}`).length
        // A prompt that was being sent at the sign-out is in the queue again.
        const isThere = times > 0 || queue.includes(text)
        if (times > 1 || isThere !== (itsPlace === place)) faults.push(`${name} has ${text} ${times} times`)
        const runs = agents.turns.filter(({ request }) => request.prompt === text).length
        if (runs > 1) faults.push(`${text} has run ${runs} times`)
      }
    }
    for (const { text, place } of person.reports) {
      const times = look(place).bodies.filter((body) => body === `assistant: Done: ${text}`).length
      if (times !== (answered.has(text) ? 1 : 0))
        faults.push(`${person.name} has report ${text} ${times} times`)
    }
    for (const other of people.filter((other) => other !== person))
      for (const [key, text] of kit.main.files)
        if (key.includes(other.session.user.id) && text.includes(`${person.name}#`))
          faults.push(`${key} of ${other.name} has: ${text}`)
  }
  expect(faults).toEqual([])
})
