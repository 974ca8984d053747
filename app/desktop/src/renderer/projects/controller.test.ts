import type { AuthSession, ProjectInput } from '@quillmere/domain/cloud-records'
import { expect, test, vi } from 'vitest'
import * as api from '../cloud/projects.ts'
import { settled, useCloud } from '../lib/testing/signed-in.ts'
import { createProjectController, type ProjectController } from './controller.ts'

const kit = useCloud()
const input = (name: string): ProjectInput => ({
  name,
  repositoryUrl: 'https://example.com/mere.git',
  projectRules: '',
  preferredLanguage: 'en-US',
  memberEmails: [],
})
const create = ({ session }: AuthSession, name: string) => api.createProject(session.token, input(name))
const names = (list: ProjectController) => list.items().map(({ name }) => name)
/** Delays every read of a cached list until the returned function is called, so that the cloud responds first. */
function holdCache() {
  const { cache } = kit.main.bridge
  const { readJson } = cache
  let release = () => {}
  const released = new Promise<void>((done) => {
    release = done
  })
  cache.readJson = async (key) => {
    const stored = await readJson(key)
    await released
    return stored
  }
  return release
}
const asked = () => kit.cloud.requests('GET /projects').map(({ query }) => query)

test('what was kept shows until the service answers, and the answer replaces it', async () => {
  const ada = kit.person()
  await create(ada, 'One')
  const first = kit.open(ada, createProjectController)
  await settled(first)
  expect(names(first)).toEqual(['One'])
  first.close()

  await create(ada, 'Two')
  const answer = kit.cloud.hold('GET /projects')
  const next = kit.open(ada, createProjectController)
  await answer.arrived
  await vi.waitUntil(() => names(next).length)
  expect([names(next), next.active().name, next.loading()]).toEqual([['One'], 'One', true])
  answer.release()
  await settled(next)
  expect([names(next), next.active().name]).toEqual([['Two', 'One'], 'One'])
})

test('a search waits for a pause and keeps the open project', async () => {
  const ada = kit.person()
  for (const name of ['Fen', 'Mere']) await create(ada, name)
  const list = kit.open(ada, createProjectController)
  await settled(list)
  const before = asked().length
  for (const text of [' ', ' f', ' fe']) list.setQuery(text)
  expect([names(list).length, list.outdated()]).toEqual([2, true])
  await vi.waitUntil(() => !list.outdated())
  expect(asked().slice(before)).toEqual([{ limit: '20', includeArchived: 'true', q: 'fe' }])
  expect([names(list), list.active().name]).toEqual([['Fen'], 'Mere'])
})

test('a further page belongs to the list that is shown, not to the search that is being typed', async () => {
  const ada = kit.person()
  for (let index = 1; index <= 21; index++) await create(ada, `P${index}`)
  const list = kit.open(ada, createProjectController)
  await settled(list)
  list.setQuery('x')
  await list.loadMore()
  expect([asked().at(-1), names(list).at(-1)]).toEqual([expect.not.objectContaining({ q: 'x' }), 'P1'])
})

test('a change holds against a page or a cached list that is older', async () => {
  const ada = kit.person()
  for (const name of ['One', 'Two', 'Three']) await create(ada, name)
  const first = kit.open(ada, createProjectController)
  await settled(first)
  const [three, two] = first.items()
  first.close()

  const answerCache = holdCache()
  const page = kit.cloud.hold('GET /projects')
  const list = kit.open(ada, createProjectController)
  await list.destroy(three!)
  answerCache()
  await vi.waitUntil(() => names(list).length)
  expect(names(list)).toEqual(['Two', 'One'])
  await list.archive(two!)
  await list.save(input('Four'))
  page.release()
  await settled(list)
  expect(names(list)).toEqual(['Four', 'One', 'Two'])
  expect(list.items().at(-1)!.isArchived).toBe(true)
})

test('the open project stays wherever it stands in the list, and the first follows when it is gone', async () => {
  const ada = kit.person()
  for (let index = 1; index <= 22; index++) await create(ada, `P${index}`)
  const list = kit.open(ada, createProjectController)
  await settled(list)
  // The two new projects push the last two projects of the first page to the second page, so the cloud sends those
  // two again.
  for (const name of ['P23', 'P24']) await create(ada, name)
  await Promise.all([list.loadMore(), list.loadMore()])
  expect([list.items().length, list.hasMore()]).toEqual([22, false])

  const last = list.items().at(-1)!
  list.setActiveId(last.id)
  await list.refresh()
  expect([list.active().name, names(list).at(-1), list.items().length]).toEqual(['P1', 'P1', 21])
  await api.destroyProject(ada.session.token, last.id)
  await list.refresh()
  expect([list.active().name, list.error()]).toEqual(['P24', expect.stringContaining('"P1"')])
})

test('a failure keeps what is shown and says why', async () => {
  const ada = kit.person()
  await create(ada, 'One')
  const list = kit.open(ada, createProjectController)
  await settled(list)
  kit.cloud.answer('GET /projects', { status: 500, body: { error: { message: 'Out of order.' } } })
  await list.refresh()
  expect([list.error(), names(list), list.loading()]).toEqual(['Out of order.', ['One'], false])
  await list.refresh()
  expect(list.error()).toBe('')
})
