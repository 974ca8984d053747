// Sends, stops, switches, reloads, kills and loses the network at random moments, in tasks and quick messages. Then
// all calms down, and what the screen shows, the files hold and the cloud holds is compared with what was sent and
// with what the agents were really asked.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { QuickMessageConversation, TaskMessage } from '@quillmere/domain/cloud-records'
import type { TaskWorkspaceBinding } from '@quillmere/domain/workspace-records'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'
import type { LoggedCall } from '../../services/cloud/src/controls.ts'
import type { startCloud } from '../../services/cloud/src/server.ts'
import { caller, taskList } from '../../services/cloud/src/testing/people.ts'
import { type Driven, openApplication } from '../../tools/drive.ts'
import {
  type Conversation,
  faultsOf,
  type Message,
  type Prompt,
  promptNumber,
  promptText,
} from './conversation-faults.ts'
import { readyBinding } from './ready-binding.ts'

declare const quillmere: DesktopBridge

type Application = Driven & { cloud: Awaited<ReturnType<typeof startCloud>> }
interface Place {
  kind: 'task' | 'chat'
  /** A chat is found by its first prompt. */
  name: string
  taskPath?: string
  taskId?: string
  prompts: (Prompt & { wordsPerSecond: number })[]
}

/** How often each one is done, beside the others. */
const chances = {
  send: 8,
  stop: 2,
  switch: 2,
  reload: 1.5,
  'kill main': 0.5,
  'kill browser': 0.5,
  restart: 0.5,
  offline: 0.7,
  refuse: 1.5,
  lose: 1.5,
  delay: 1,
  elsewhere: 1.5,
}
export type Blow = keyof typeof chances

const messageCalls = [
  'POST /projects/*/workflows/*/tasks/*/messages',
  'GET /projects/*/workflows/*/tasks/*/messages',
  'POST /quick-message/conversations/*/messages',
  'GET /quick-message/conversations/*/messages',
  'POST /quick-message/conversations',
  'PATCH /quick-message/conversations/*',
  'GET /quick-message/conversations',
]
/** After the end of an answer it takes the page a moment to have it on disk. */
const settleMs = 5000
/** From the model to the page. */
const deliveryMs = 2000
/** What fails is tried again after half a minute. */
const calmMs = 75_000

export interface Storm {
  seed: number
  steps: number
  /** All of them when left out. */
  blows?: readonly Blow[] | undefined
  /** Gets each step as it happens. */
  tell?: (step: string) => void
}

/** Answers with what is wrong in the end. */
export async function storm({ seed, steps, blows, tell = () => {} }: Storm): Promise<string[]> {
  const random = randomNumbers(seed)
  const upTo = (limit: number) => Math.floor(random() * limit)
  const oneOf = <Value>(values: readonly Value[]) => values[upTo(values.length)]!
  const app = (await openApplication()) as Application
  const began = Date.now()
  const log = (step: string) => tell(`${((Date.now() - began) / 1000).toFixed(1)} s: ${step}`)
  try {
    const { session, person, tasks } = await signIn(app)
    const userFolder = join(app.quillmereHome, 'cache', 'users', session.user.id)
    const places: Place[] = [...tasks]
    const runs = countRuns(app)
    let here: Place | undefined
    let prompts = 0
    let notes = 0

    const button = (name: string) => app.page.getByRole('button', { name, exact: true })
    const inChats = () => app.page.locator('.quick-message-composer').isVisible()
    const composer = () => app.page.locator('.task-composer textarea')

    async function show(place: Place): Promise<void> {
      if ((await inChats()) !== (place.kind === 'chat')) await button('Quick Messages').click()
      const card =
        place.kind === 'task'
          ? app.page.locator('.task-card', { hasText: place.name })
          : app.page.locator('.chat-row-main', { hasText: place.name })
      await card.click()
      here = place
    }
    async function startChat(): Promise<void> {
      if (!(await inChats())) await button('Quick Messages').click()
      await button('New chat').first().click()
      here = { kind: 'chat', name: `Prompt ${prompts + 1}.`, prompts: [] }
      places.push(here)
    }
    async function send(): Promise<void> {
      const chats = places.length - tasks.length
      const place = !here || random() < 0.3 ? oneOf([...places, ...(chats < 3 ? [undefined] : [])]) : here
      if (!place) await startChat()
      else if (place !== here) await show(place)
      const number = ++prompts
      const words = 5 + upTo(60)
      const seconds = oneOf([0, 0.5, 1.5, 3, 6])
      log(`sends prompt ${number} with ${words} words in ${seconds} s to ${here!.name}`)
      await composer().fill(promptText(number, words, seconds))
      here!.prompts.push({
        number,
        words,
        wordsPerSecond: words / seconds,
        writtenWords: 0,
        mayBeDropped: false,
        mayBeCut: false,
        mayBeginAgain: false,
      })
      await composer().press('Enter')
    }

    /** In the cloud, unless that does not know the chat yet. */
    async function pathOf({ taskPath, name }: Place): Promise<string | undefined> {
      if (taskPath) return taskPath
      const chats = (await person('GET /quick-message/conversations')).body
        .items as QuickMessageConversation[]
      const chat = chats?.find(({ title }) => title.startsWith(name))
      return chat && `/quick-message/conversations/${chat.id}`
    }

    /** What has not been answered for a while may suffer from what happens now. */
    function disturb(places: Place[], kind: 'mayBeCut' | 'mayBeginAgain' = 'mayBeCut'): void {
      for (const prompt of places.flatMap((place) => place.prompts)) {
        const answeredAt = runs.callOf(prompt.number)?.answeredAt
        if (answeredAt && answeredAt < Date.now() - settleMs) continue
        prompt[kind] = true
        prompt.mayBeCut = true
      }
    }
    const waiting = async () =>
      (await app.page.locator('.queued-requests .cut').allInnerTexts()).map(promptNumber)

    const deeds: Record<Blow, () => Promise<unknown>> = {
      send,
      async stop() {
        if (!here || !(await button('Stop').isVisible())) return
        const dropped = here.kind === 'task' ? (await waiting()).slice(0, -1) : []
        for (const prompt of here.prompts) if (dropped.includes(prompt.number)) prompt.mayBeDropped = true
        disturb([here])
        for (const prompt of here.prompts) {
          const { at, answeredAt } = runs.callOf(prompt.number) ?? {}
          if (!at || answeredAt || prompt.mayBeginAgain || prompt.writtenWords) continue
          const written = Math.floor(((Date.now() - at - deliveryMs) / 1000) * prompt.wordsPerSecond)
          prompt.writtenWords = Math.min(Math.max(0, written), prompt.words)
        }
        // The turn may end in this moment.
        await button('Stop')
          .click({ timeout: 500 })
          .catch(() => {})
      },
      switch: () => show(oneOf(places)),
      async reload() {
        await app.page.reload()
        here = undefined
      },
      async 'kill main'() {
        disturb(places)
        await app.kill('main')
        await pause(upTo(500))
        await app.restart()
        here = undefined
      },
      async 'kill browser'() {
        disturb(places)
        await app.kill('browser')
        await app.restart()
        here = undefined
      },
      async restart() {
        disturb(places)
        await app.restart()
        here = undefined
      },
      async offline() {
        disturb(places, 'mayBeginAgain')
        await app.cloud.offline(true)
        await pause(upTo(3000))
        disturb(places, 'mayBeginAgain')
        await app.cloud.offline(false)
      },
      async refuse() {
        app.cloud.answer(oneOf(messageCalls), { status: oneOf([429, 500, 503]) }, 1 + upTo(2))
      },
      async lose() {
        app.cloud.cut(oneOf(messageCalls), 1 + upTo(2))
      },
      async delay() {
        app.cloud.delay(oneOf(messageCalls), upTo(3000), 1 + upTo(2))
      },
      /** The same user writes on another machine. */
      async elsewhere() {
        const place = oneOf(places)
        const messages = Array.from({ length: 1 + upTo(8) }, (_, place) => noteFromElsewhere(++notes, place))
        // What befalls the application's calls may befall these as well.
        await pathOf(place)
          .then((path) => (path ? person(`POST ${path}/messages`, { messages }) : undefined))
          .catch(() => {})
      },
    }
    const kinds = (Object.keys(chances) as Blow[]).filter((kind) => blows?.includes(kind) ?? true)
    const sum = kinds.reduce((sum, kind) => sum + chances[kind], 0)
    const nextBlow = () => {
      let left = random() * sum
      return kinds.find((kind) => {
        left -= chances[kind]
        return left < 0
      })!
    }

    for (let step = 0; step < steps; step++) {
      const kind = nextBlow()
      if (kind !== 'send') log(kind)
      await deeds[kind]()
      await pause(upTo(random() < 0.3 ? 2500 : 300))
    }
    log('calms down')
    app.cloud.calm()

    async function look(place: Place): Promise<Conversation> {
      await show(place)
      const read = <Value>(...path: string[]): Value =>
        JSON.parse(readFileSync(join(userFolder, ...path), 'utf8'))
      const chat =
        place.kind === 'chat'
          ? read<QuickMessageConversation[]>('quick-message-conversations.json').find(({ title }) =>
              title.startsWith(place.name),
            )
          : undefined
      const path = place.taskPath ?? `/quick-message/conversations/${chat?.id}`
      const file = place.taskId ? ['task-agent-messages', place.taskId] : ['quick-message-messages', chat!.id]
      const items: Message[] = []
      for (let cursor = ''; ; ) {
        const { body } = await person(`GET ${path}/messages?limit=50&cursor=${cursor}`)
        items.unshift(...((body.items ?? []) as TaskMessage[]))
        cursor = body.nextCursor ?? ''
        if (!cursor) break
      }
      return {
        name: place.name,
        prompts: place.prompts,
        onDisk: read<Message[]>(...file.slice(0, -1), `${file.at(-1)}.json`),
        inCloud: items,
        onScreen: await messagesShown(app),
        waiting: await waiting(),
        isBusy: await button('Stop').isVisible(),
      }
    }
    const limit = Date.now() + calmMs
    for (;;) {
      const faults: string[] = []
      for (const place of places.filter(({ prompts }) => prompts.length)) {
        try {
          faults.push(...faultsOf(await look(place), runs.all()))
        } catch (error) {
          faults.push(`${place.name}: ${error}`)
        }
      }
      if (!faults.length || Date.now() > limit) return faults
      await pause(500)
    }
  } finally {
    await app.close()
  }
}

/** Its time alone gives a message its place. */
function noteFromElsewhere(number: number, place: number) {
  const createdAtIso = new Date(Date.now() + place).toISOString()
  return {
    id: `elsewhere-${number}`,
    role: 'user',
    author: 'Ann',
    body: `Note ${number}`,
    createdAt: '',
    createdAtIso,
  }
}

/** Somebody with two tasks whose worktrees are ready. */
async function signIn(app: Application) {
  const session = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
  const person = caller(app.cloud.url, session.session.token)
  const path = await taskList(person)
  const [, , projectId = '', , workflowId = ''] = path.split('/')
  const bindings: Record<string, TaskWorkspaceBinding> = {}
  const tasks: Place[] = []
  for (const title of ['first', 'second']) {
    const fields = { title, type: 'dev', sourceBranch: 'main', workingBranch: 'main' }
    const { id } = (await person(`POST ${path}`, fields)).body.task as { id: string }
    const worktreePath = join(app.home, title)
    mkdirSync(worktreePath)
    const git = (...args: string[]) => execFileSync('git', ['-C', worktreePath, ...args])
    git('init', '-q', '-b', 'main')
    git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'First')
    bindings[id] = readyBinding({ taskId: id, projectId, workflowId }, worktreePath)
    tasks.push({ kind: 'task', name: title, taskPath: `${path}/${id}`, taskId: id, prompts: [] })
  }
  await app.page.evaluate(
    async ([session, bindings]) => {
      const { user } = JSON.parse(session)
      await quillmere.session.save(JSON.parse(session), null)
      await quillmere.cache.writeJson(`users/${user.id}/task-workspace-bindings.json`, JSON.parse(bindings))
    },
    [JSON.stringify(session), JSON.stringify(bindings)] as const,
  )
  await app.page.reload()
  return { session, person, tasks }
}

/** A message is drawn when its reader comes near to it. */
async function messagesShown({ page }: Application): Promise<string[]> {
  await page.locator('.message-scroller').evaluate(async (view) => {
    for (let step = 0; view.scrollTop > 0 && step < 500; step++) {
      view.scrollBy(0, -view.clientHeight / 2)
      await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
    }
  })
  return page.locator('.message-card > .markdown-message').allInnerTexts()
}

/** How often agents were given each prompt, as their calls to the model tell: each holds all that its thread knows. */
function countRuns(app: Application) {
  const seen = new WeakSet<LoggedCall>()
  /** By thread and prompt. */
  const counts = new Map<string, Map<number, number>>()
  const calls = new Map<number, LoggedCall>()
  const read = () => {
    for (const call of app.cloud.requests('POST /model/openai/v1/responses')) {
      if (seen.has(call)) continue
      seen.add(call)
      const { prompt_cache_key: thread, input } = call.body as { prompt_cache_key: string; input: unknown[] }
      const given = input.map(givenPrompt).filter((number) => number !== undefined)
      const ofThread = counts.get(thread) ?? new Map<number, number>()
      counts.set(thread, ofThread)
      for (const number of given) {
        const times = given.filter((other) => other === number).length
        ofThread.set(number, Math.max(times, ofThread.get(number) ?? 0))
      }
      if (given.length) calls.set(given.at(-1)!, call)
    }
  }
  return {
    all() {
      read()
      const sum = new Map<number, number>()
      for (const ofThread of counts.values())
        for (const [number, times] of ofThread) sum.set(number, (sum.get(number) ?? 0) + times)
      return sum
    },
    callOf(number: number) {
      read()
      return calls.get(number)
    },
  }
}

function givenPrompt(item: unknown): number | undefined {
  const { role, content } = item as { role?: string; content?: { text?: string }[] }
  if (role !== 'user' || !Array.isArray(content)) return undefined
  const text = content.map(({ text }) => text ?? '').join('\n')
  const words = text.split(/^User (?:request|message):[ \t]*\n/m)
  return words.length > 1 ? promptNumber(words.at(-1)!) || undefined : undefined
}

/** The same numbers for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}
