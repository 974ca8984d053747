import { expect, test, vi } from 'vitest'
import { ApiRequestError } from '../cloud/client.ts'
import { createCloudReading } from './cloud-pages.ts'
import { isLocalMessage, mergeCloudItems } from './task-agent.ts'
import type { TaskTimelineItem } from './timeline.ts'

const HOUR = 3600_000
const now = Date.now()
/** Creates a message that was written `hours` ago. */
const message = (hours: number, role: 'user' | 'assistant' = 'assistant'): TaskTimelineItem => ({
  id: `${hours}`,
  role,
  author: 'Ann',
  body: `${hours}`,
  createdAt: '',
  createdAtIso: new Date(now - hours * HOUR).toISOString(),
})
const ago = (from: number, to: number) => Array.from({ length: from - to + 1 }, (_, n) => message(from - n))

/** Returns a fake cloud with pages of five messages, and a machine that has stored the messages in `kept`. */
function open(inCloud: TaskTimelineItem[], kept: TaskTimelineItem[] = [], isByTime = true) {
  const cloud = [...inCloud]
  const machine = {
    local: kept as readonly TaskTimelineItem[],
    asked: 0,
    failAt: 0,
    /** Simulates a start of the application. */
    start: () =>
      createCloudReading(() => ({
        async list(cursor) {
          await new Promise((done) => setTimeout(done))
          if (++machine.asked === machine.failAt) throw new Error('Lost')
          if (cursor === 'old') throw new ApiRequestError('No.', new Response('', { status: 400 }), '')
          const sorted = isByTime
            ? cloud.toSorted((one, other) => (one.createdAtIso! < other.createdAtIso! ? -1 : 1))
            : cloud
          const end = cursor ? sorted.findIndex(({ id }) => id === cursor) : sorted.length
          const items = sorted.slice(Math.max(0, end - 5), end)
          return { items: items.toReversed(), nextCursor: end > 5 ? items[0]!.id : null }
        },
        local: () => machine.local,
        change(update) {
          machine.local = update(machine.local)
          return true
        },
        merge: mergeCloudItems,
        isOwn: isLocalMessage,
      })),
    ids: () => machine.local.map(({ id }) => Number(id)),
    add: (...items: TaskTimelineItem[]) => cloud.push(...items),
    whole: () => vi.waitFor(() => expect(machine.local.some(({ gap }) => gap)).toBe(false)),
  }
  return machine
}

test('the newest page shows first, and a failure behind it costs one page', async () => {
  const all = ago(200, 1)
  const machine = open(all, all.slice(0, 3))
  machine.failAt = 4
  await machine.start().readNewMessages('a')
  expect(machine.ids()).toEqual([200, 199, 198, 5, 4, 3, 2, 1])
  await vi.waitFor(() => expect(machine.asked).toBe(4))
  expect(machine.ids()).toHaveLength(3 + 15)
  await machine.start().readNewMessages('a')
  await machine.whole()
  expect(machine.ids()).toEqual(all.map(({ id }) => Number(id)))
  expect(machine.asked).toBeLessThan(200 / 5 + 4 + 96 / 5)
})

test('a gap is filled also when the cloud does not know its cursor any more', async () => {
  const all = ago(60, 1)
  const machine = open(all, all.slice(0, 3))
  machine.failAt = 3
  await machine.start().readNewMessages('a')
  await vi.waitFor(() => expect(machine.asked).toBe(3))
  machine.local = machine.local.map((item) =>
    item.gap ? { ...item, gap: { ...item.gap, cursor: 'old' } } : item,
  )
  await machine.start().readNewMessages('a')
  await machine.whole()
  expect(machine.ids()).toEqual(all.map(({ id }) => Number(id)))
})

test('what reaches the cloud late is found after a start, and while a prompt has no answer', async () => {
  const all = ago(60, 1).filter(({ id }) => id !== '50' && id !== '40')
  const machine = open(all, all)
  machine.add(message(50))
  const reading = machine.start()
  await reading.readNewMessages('a')
  await machine.whole()
  expect(machine.ids()).toContain(50)
  // Older messages are not checked again while every prompt has an answer.
  machine.add(message(40))
  machine.asked = 0
  await reading.readNewMessages('a')
  await machine.whole()
  expect([machine.ids().includes(40), machine.asked]).toEqual([false, 1])

  const asleep = open(
    [...ago(60, 42), message(41, 'user'), message(39, 'user'), ...ago(38, 1)],
    [message(60)],
  )
  const office = asleep.start()
  await office.readNewMessages('a')
  await asleep.whole()
  asleep.add(message(40))
  vi.spyOn(Date, 'now').mockReturnValue(now + HOUR)
  await office.readNewMessages('a')
  await asleep.whole()
  expect(asleep.ids()).toContain(40)
  vi.restoreAllMocks()
})

test('messages of others are read also behind those that this machine has sent itself', async () => {
  const machine = open(ago(60, 50), ago(60, 50))
  const reading = machine.start()
  await reading.readNewMessages('a')
  await machine.whole()
  machine.add(...ago(0, -7).slice(0, 8))
  machine.local = [...machine.local, ...ago(-2, -7)]
  await reading.readNewMessages('a')
  await machine.whole()
  expect(machine.ids()).toEqual([...ago(60, 50), ...ago(0, -7)].map(({ id }) => Number(id)))
})

test.each([
  { known: [1, 3, 7], missing: [8, 6, 5, 4, 2] },
  { known: [], missing: [8, 7, 6, 5, 4, 3, 2, 1] },
])('what an older version has never brought to the cloud waits again: it has $known', async (example) => {
  const all = ago(8, 1)
  const machine = open(
    all.filter(({ id }) => example.known.includes(Number(id))),
    all,
  )
  await machine.start().readNewMessages('a')
  expect(machine.local.filter(({ unsent }) => unsent).map(({ id }) => Number(id))).toEqual(example.missing)
})

test('a message that comes late to a cloud that orders them so has nothing sent again', async () => {
  const all = ago(20, 1)
  const machine = open(all, all, false)
  machine.add(message(15.5))
  await machine.start().readNewMessages('a')
  await machine.whole()
  expect(machine.ids()).toContain(15.5)
  expect(machine.local.filter(({ unsent }) => unsent)).toEqual([])
})
