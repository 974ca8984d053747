import type { AuthSession, Workflow } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { settled, useCloud } from '../lib/testing/signed-in.ts'
import { createWorkspaceSelectionMemory } from '../projects/selection-memory.ts'
import { createWorkflowController } from '../workflows/controller.ts'
import { sortWorkflows } from '../workflows/rules.ts'
import { createProject, getProject } from './projects.ts'
import * as api from './workflows.ts'

const kit = useCloud()
const input = (name: string) => ({ name, description: '', workflowRules: '' })

async function seed({ session: { token } }: AuthSession, count: number): Promise<string> {
  const rest = { repositoryUrl: 'u', projectRules: '', preferredLanguage: 'en-US' as const, memberEmails: [] }
  const { id } = await createProject(token, { ...rest, name: 'Mere' })
  for (let index = 1; index <= count; index++) await api.createWorkflow(token, id, input(`W${index}`))
  return id
}

function open(session: AuthSession, projectId: string, memory = createWorkspaceSelectionMemory()) {
  return kit.open(session, (authSession) => {
    const [activeProjectId, selectProject] = createSignal(projectId)
    return { ...createWorkflowController(authSession, activeProjectId, memory), selectProject }
  })
}
const names = ({ items }: { items: () => Workflow[] }) => items().map(({ name }) => name)

test('a reader keeps the place while the cloud is out of reach, and what failed is done when it is back', async () => {
  const ada = kit.person()
  const id = await seed(ada, 70)
  const list = open(ada, id)
  const other = open(ada, id)
  await settled(list)
  for (let page = 2; page <= 3; page++) await list.loadMore()
  expect(list.items()).toHaveLength(60)

  await kit.cloud.offline(true)
  await Promise.all([list.loadMore(), other.refresh()])
  expect([list.items().length, list.error(), other.error()]).toEqual([
    60,
    ...Array(2).fill('Quillmere cannot be reached. Check your network connection.'),
  ])
  await kit.cloud.offline(false)
  const before = kit.cloud.requests('GET /projects/*/workflows').length
  await getProject(ada.session.token, id)
  await vi.waitUntil(() => list.items().length === 70)
  await settled(other)
  expect([list.error(), other.error(), other.items().length]).toEqual(['', '', 20])
  expect(kit.cloud.requests('GET /projects/*/workflows')).toHaveLength(before + 2)

  // A user who starts without a network can continue in the cached list.
  await list.archive(list.items()[0]!)
  const now = Date.now
  const later = vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000)
  await kit.cloud.offline(true)
  const kept = open(ada, id)
  await vi.waitUntil(() => kept.items().length === 70 && kept.error())
  await kit.cloud.offline(false)
  await getProject(ada.session.token, id)
  await vi.waitUntil(() => !kept.error())
  expect(names(kept)).toEqual(names(list))
  later.mockRestore()
})

test('no kept file stands before the answer of the cloud', async () => {
  const ada = kit.person()
  const id = await seed(ada, 2)
  const file = (search = '') => `users/${ada.user.id}/projects/${id}/workflows${search}.json`
  const contents = [
    '{"items":[{"id":"a"},{"id":7},null,{"id":"b","name":["x"],"status":null}]}',
    '{"items":{}}',
    '"text"',
    '{"items":[{"id":"a","name":"Other"}],"query":"another search"}',
  ]
  const shown: unknown[] = []
  for (const content of contents) {
    kit.main.files.set(file(), content)
    const answer = kit.cloud.hold(`GET /projects/${id}/workflows`)
    const list = open(ada, id)
    await answer.arrived
    await new Promise((done) => setTimeout(done, 20))
    shown.push(list.items().map(({ name, status }) => [name, status]))
    answer.release()
    await settled(list)
    expect([names(list), list.error()]).toEqual([['W2', 'W1'], ''])
    list.close()
  }
  expect(shown).toEqual([
    [
      ['', 'active'],
      ['', 'active'],
    ],
    [],
    [],
    [],
  ])

  // With a slow disk, the list arrives while the last open record is still being loaded.
  const { cache } = kit.main.bridge
  let answerCache = (_: unknown) => {}
  cache.readJson = () =>
    new Promise((answer) => {
      answerCache = answer
    })
  const lookedFor = kit.cloud.hold('GET /projects/*/workflows/*')
  const memory = createWorkspaceSelectionMemory()
  memory.rememberWorkflow(id, 'gone')
  const slow = open(ada, id, memory)
  await lookedFor.arrived
  answerCache({ items: [{ id: 'old', name: 'Old' }], query: '' })
  await new Promise((done) => setTimeout(done, 20))
  lookedFor.release()
  await settled(slow)
  expect([names(slow), slow.active()?.name]).toEqual([['W2', 'W1'], 'W2'])

  cache.readJson = () => Promise.reject(new Error('Not readable.'))
  const list = open(ada, id)
  await settled(list)
  expect([names(list), list.error()]).toEqual([['W2', 'W1'], ''])
})

test('who comes back finds the open record in its place, for one page of the list', async () => {
  const ada = kit.person()
  const id = await seed(ada, 45)
  const { items } = await api.listWorkflows(ada.session.token, id, { limit: 50 })
  const memory = createWorkspaceSelectionMemory()
  memory.rememberWorkflow(id, items.at(-1)!.id)
  const list = open(ada, id, memory)
  await settled(list)
  const asked = () => kit.cloud.requests('GET /projects/*/workflows').length
  const before = asked()
  const sizes = new Set<number>()
  for (let times = 0; times < 3; times++) {
    const answer = kit.cloud.hold('GET /projects/*/workflows/*')
    const looked = list.refreshQuietly()
    await answer.arrived
    sizes.add(list.items().length)
    answer.release()
    await looked
    sizes.add(list.items().length)
  }
  expect([asked() - before, ...sizes]).toEqual([3, 21])
  expect(list.items().at(-1)).toEqual(items.at(-1))
})

test('a page without anything leads on to the next, unless that is the same', async () => {
  const ada = kit.person()
  const id = await seed(ada, 25)
  const { nextCursor } = await api.listWorkflows(ada.session.token, id)
  const list = open(ada, id)
  await settled(list)
  const empty = { status: 200, body: { items: [], nextCursor } }
  for (const [times, count] of [
    [1, 6],
    [2, 1],
  ] as const) {
    kit.cloud.answer('GET /projects/*/workflows', empty, times)
    await list.refresh()
    // The count includes the open workflow.
    expect([list.items().length, list.hasMore()]).toEqual([count, false])
  }
})

/** Runs random actions, with responses in random order and a network that fails at times. */
test.each([1, 2, 3])(
  'after any presses and slow answers the list is that of the cloud (%i)',
  async (seedNo) => {
    let state = seedNo * 7919
    const below = (count: number) => {
      state = (state * 48271) % 2147483647
      return state % count
    }
    const ada = kit.person()
    const { token } = ada.session
    const [first, second] = [await seed(ada, 45), await seed(ada, 3)]
    const list = open(ada, first)
    await settled(list)
    let place = first
    let chosen: string | undefined
    const pick = () => list.items()[below(list.items().length)]
    const calls = [
      'GET /projects/*/workflows',
      'GET /projects/*/workflows/*',
      'POST /projects/*/workflows/*/archive',
    ]
    const actions: (() => unknown)[] = [
      () => list.refresh(),
      () => list.loadMore(),
      () => list.loadMore(),
      () => list.setQuery(['', '', 'W1', 'W', 'nothing'][below(5)]!),
      () => list.save(input(`New ${below(1000)}`)),
      () => {
        const workflow = pick()
        return workflow && list.archive(workflow)
      },
      () => {
        const workflow = pick()
        const isGone = () => {
          if (workflow?.id === chosen) chosen = undefined
        }
        return workflow && list.destroy(workflow).then(isGone)
      },
      () => {
        const workflow = pick()
        if (workflow) list.setActiveId(workflow.id)
        chosen = workflow?.id ?? chosen
      },
      () => {
        place = below(2) ? first : second
        list.selectProject(place)
        chosen = undefined
      },
      () => api.createWorkflow(token, place, input('Elsewhere')),
      () => kit.cloud.cut(calls[below(2)]!),
    ]
    const running: Promise<unknown>[] = []
    for (let step = 0; step < 80; step++) {
      if (!below(3)) kit.cloud.delay(calls[below(3)]!, below(60))
      const saved = chosen
      const action = actions[below(actions.length)]!
      const result = Promise.resolve(action()).then(
        (answer) => {
          // If the list still shows the project, the new workflow is now open.
          if (action === actions[4] && list.activeId() === (answer as Workflow)?.id) chosen = list.activeId()
        },
        () => {},
      )
      running.push(result)
      if (below(2)) await new Promise((done) => setTimeout(done, below(40)))
      if (saved && saved === chosen) expect(list.activeId()).toBe(chosen)
    }
    await Promise.all(running)
    list.setQuery('')
    await list.refresh()
    while (list.error() || list.hasMore()) await (list.error() ? list.refresh() : list.loadMore())
    const all: Workflow[] = []
    for (let cursor: string | null = null, more = true; more; more = Boolean(cursor)) {
      const page = await api.listWorkflows(token, place, { cursor })
      all.push(...page.items)
      cursor = page.nextCursor
    }
    expect(list.items()).toEqual(sortWorkflows(all))
    expect(all.map(({ id }) => id)).toContain(list.activeId())
    if (chosen) expect(list.activeId()).toBe(chosen)
  },
)
