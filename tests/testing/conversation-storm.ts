// Sends and stops prompts, switches between tasks, reloads the page, kills processes and cuts the network at random
// moments, in tasks and quick messages. Then the faults end. What the screen, the files, another machine and the cloud
// show is compared with the prompts that were sent and those that agents have really received.
import { setTimeout as pause } from 'node:timers/promises'
import { openApplication } from '../../tools/drive.ts'
import { followAgents } from './agent-runs.ts'
import { faultsElsewhere, faultsOf, type Prompt, promptNumber, promptText } from './conversation-faults.ts'
import { type Application, openPlaces, type Place } from './conversation-places.ts'

/** How often each action happens, relative to the others. */
const chances = {
  send: 8,
  stop: 2,
  switch: 2,
  reload: 1.5,
  'kill main': 0.5,
  'kill browser': 0.5,
  restart: 0.5,
  'sign out': 0.4,
  offline: 0.7,
  refuse: 1.5,
  lose: 1.5,
  delay: 1,
  silence: 0.5,
  strange: 1.5,
  second: 2,
  elsewhere: 1.5,
  command: 0.7,
}
export type Blow = keyof typeof chances

const calls = [
  'POST /projects/*/workflows/*/tasks/*/messages',
  'GET /projects/*/workflows/*/tasks/*/messages',
  'POST /quick-message/conversations/*/messages',
  'GET /quick-message/conversations/*/messages',
  'POST /quick-message/conversations',
  'PATCH /quick-message/conversations/*',
  'GET /quick-message/conversations',
  'POST /remote-commands/sync',
]
/** How long the page may take to store an answer after the model has sent its end. */
const settleMs = 5000
/** How long a part of an answer may take from the model to the page. */
const deliveryMs = 2000
/** How long to wait until the state is correct. An unanswered request ends after 45 seconds, and a failed one is
 * retried after 30 seconds. */
const calmMs = 120_000

interface Storm {
  seed: number
  steps: number
  /** The actions to choose from. By default, all of them. */
  blows?: readonly Blow[] | undefined
  /** Called with a description of each step. */
  tell: (step: string) => void
}

/** Runs the test. Resolves to the faults that remain after everything has settled. */
export async function storm({ seed, steps, blows, tell }: Storm): Promise<string[]> {
  const random = randomNumbers(seed)
  const began = Date.now()
  const log = (step: string) => tell(`${((Date.now() - began) / 1000).toFixed(1)} s: ${step}`)
  const app = (await openApplication()) as Application
  const home = await openApplication({ env: { QUILLMERE_LOCAL_CLOUD: app.cloud.url } })
  try {
    const user = await openPlaces(app)
    const second = await user.openSecond(home)
    const agents = followAgents(app)
    const world = { app, user, second, agents }
    const deeds = blowsOf({ ...world, random, log })
    const next = chooser(random, blows)
    for (let step = 0; step < steps; step++) {
      const blow = next()
      log(blow)
      await deeds[blow]()
      await pause(random() * (random() < 0.3 ? 2500 : 300))
    }
    log('calms down')
    app.cloud.calm()
    for (const limit = Date.now() + calmMs; ; await pause(500)) {
      const faults = await lookEverywhere(world)
      if (!faults.length || Date.now() > limit) return faults
    }
  } finally {
    await home.close()
    await app.close()
  }
}

interface World {
  app: Application
  user: Awaited<ReturnType<typeof openPlaces>>
  second: Awaited<ReturnType<World['user']['openSecond']>>
  agents: ReturnType<typeof followAgents>
}

async function lookEverywhere({ app, user, second, agents }: World): Promise<string[]> {
  const faults: string[] = []
  const waiting: number[] = []
  for (const place of user.places.filter(({ prompts }) => prompts.length)) {
    try {
      const conversation = await user.look(place)
      waiting.push(...conversation.waiting)
      faults.push(...faultsOf(conversation, agents.runs()))
      const { onDisk, inCloud } = await second.look(place)
      faults.push(...faultsElsewhere(onDisk, inCloud).map((fault) => `${place.name}: ${fault}`))
    } catch (error) {
      faults.push(`${place.name}: ${error}`)
    }
  }
  // The device that sent a remote command must learn how it has ended, unless the prompt is still waiting for the user.
  for (const { prompt, status } of app.cloud.commands())
    if (!/finished|failed/.test(status) && !waiting.includes(promptNumber(prompt)))
      faults.push(`the sender of prompt ${promptNumber(prompt)} heard only "${status}"`)
  return faults
}

function blowsOf({
  app,
  user,
  second,
  agents,
  random,
  log,
}: World & { random: () => number; log: Storm['tell'] }) {
  const upTo = (limit: number) => Math.floor(random() * limit)
  const oneOf = <Value>(values: readonly Value[]) => values[upTo(values.length)]!
  const { places } = user
  const tasks = places.filter(({ task }) => task)
  let here: Place | undefined
  let prompts = 0
  let notes = 0

  async function show(place: Place): Promise<void> {
    await user.show(place)
    here = place
  }

  /** Returns a new prompt with its own number, so that its answer differs from all others. */
  function nextPrompt(place: Place, isCommand = false): string {
    const number = ++prompts
    const words = 5 + upTo(60)
    const seconds = oneOf([0, 0.5, 1.5, 3, 6])
    log(`prompt ${number} with ${words} words in ${seconds} s goes to ${place.name}`)
    place.prompts.push({ number, isCommand, words, seconds, writtenWords: 0 })
    return promptText(number, words, seconds)
  }

  /** Marks the prompts that a fault may affect now: those without an answer, and those answered only a few
   * seconds ago. */
  function disturb(places: Place[], changes: Partial<Prompt> = {}): void {
    for (const prompt of places.flatMap((place) => place.prompts)) {
      const answeredAt = agents.callOf(prompt.number)?.answeredAt
      if (!answeredAt || answeredAt > Date.now() - settleMs)
        Object.assign(prompt, { mayBeCut: true, ...changes })
    }
  }

  const restart = (end: () => Promise<void>) => async () => {
    disturb(places)
    here = undefined
    await end()
    await app.restart()
  }

  return {
    async send() {
      const isFull = places.length - tasks.length >= 3
      const place = !here || random() < 0.3 ? oneOf([...places, ...(isFull ? [] : [undefined])]) : here
      if (!place) here = await user.startChat(`Prompt ${prompts + 1}.`)
      else if (place !== here) await show(place)
      await user.send(nextPrompt(here!))
    },
    async stop() {
      if (!here || !(await user.isBusy())) return
      // At a Stop, a task drops all its waiting prompts except the newest.
      const dropped = here.task ? (await user.waiting()).slice(0, -1) : []
      disturb([here])
      for (const prompt of here.prompts) {
        if (dropped.includes(prompt.number)) prompt.mayBeDropped = true
        const { at, answeredAt } = agents.callOf(prompt.number) ?? {}
        if (!at || answeredAt || prompt.mayBeginAgain || prompt.writtenWords) continue
        const share = (Date.now() - at - deliveryMs) / (prompt.seconds * 1000)
        prompt.writtenWords = Math.floor(prompt.words * Math.min(Math.max(share, 0), 1))
      }
      await user.stop()
    },
    switch: () => show(oneOf(places)),
    async reload() {
      here = undefined
      await app.page.reload()
    },
    'kill main': restart(() => app.kill('main')),
    'kill browser': restart(() => app.kill('browser')),
    restart: restart(() => app.quit()),
    async 'sign out'() {
      disturb(places)
      here = undefined
      await user.leaveAndComeBack()
    },
    async offline() {
      disturb(places, { mayBeginAgain: true })
      await app.cloud.offline(true)
      await pause(upTo(3000))
      disturb(places, { mayBeginAgain: true })
      await app.cloud.offline(false)
    },
    refuse: async () => app.cloud.answer(oneOf(calls), { status: oneOf([429, 500, 503]) }, 1 + upTo(2)),
    lose: async () => app.cloud.cut(oneOf(calls), 1 + upTo(2)),
    delay: async () => app.cloud.delay(oneOf(calls), upTo(3000), 1 + upTo(2)),
    // This request never gets a response.
    silence: async () => void app.cloud.hold(oneOf(calls)),
    strange: async () =>
      app.cloud.answer(
        oneOf(calls),
        { status: oneOf([200, 401, 403, 404, 413, 502]), body: '<html>Somebody else</html>' },
        1 + upTo(2),
      ),
    second: () => second.show(oneOf(tasks)),
    elsewhere: () =>
      user.writeElsewhere(
        oneOf(places),
        Array.from({ length: 1 + upTo(8) }, () => `Note ${++notes}`),
      ),
    async command() {
      const place = oneOf(tasks)
      app.cloud.sendCommand({ taskId: place.task!.id, prompt: nextPrompt(place, true) })
    },
  } satisfies Record<Blow, () => Promise<void>>
}

function chooser(random: () => number, blows?: readonly Blow[]): () => Blow {
  const kinds = (Object.keys(chances) as Blow[]).filter((kind) => blows?.includes(kind) ?? true)
  const sum = kinds.reduce((sum, kind) => sum + chances[kind], 0)
  return () => {
    let left = random() * sum
    return kinds.find((kind) => {
      left -= chances[kind]
      return left < 0
    })!
  }
}

/** Returns a random number generator. The same seed always yields the same numbers. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}
