import type { AuthSession, Workflow } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { createProject } from '../cloud/projects.ts'
import { createTask } from '../cloud/tasks.ts'
import * as api from '../cloud/workflows.ts'
import { settled, taskInput, useCloud } from '../lib/testing/signed-in.ts'
import { createWorkspaceSelectionMemory } from '../projects/selection-memory.ts'
import { createWorkflowController, type WorkflowController } from './controller.ts'
import { defaultActiveWorkflowId, sortWorkflows } from './rules.ts'

const kit = useCloud()
const input = (name: string) => ({ name, description: '', workflowRules: '' })
const names = (list: WorkflowController) => list.items().map(({ name }) => name)

/** Creates a project with one workflow for each name. The list shows the newest workflow first, so the last name
 * comes first. */
async function seed({ session: { token } }: AuthSession, ...workflows: string[]) {
  const { id } = await createProject(token, {
    name: 'Mere',
    repositoryUrl: 'u',
    projectRules: '',
    preferredLanguage: 'en-US',
    memberEmails: [],
  })
  const made: Record<string, Workflow> = {}
  for (const name of workflows) made[name] = await api.createWorkflow(token, id, input(name))
  return { id, made }
}

const open = (session: AuthSession, projectId: string) => {
  const memory = createWorkspaceSelectionMemory()
  const list = kit.open(session, (authSession) => {
    const [activeProjectId, selectProject] = createSignal(projectId)
    return { ...createWorkflowController(authSession, activeProjectId, memory), selectProject }
  })
  return { list, memory }
}

test('a project opens with the workflow in use, and later with the one that was open last', async () => {
  const ada = kit.person()
  const { id, made } = await seed(ada, 'Old', 'Used', 'New')
  const other = await seed(ada)
  await createTask(ada.session.token, id, made.Used!.id, taskInput('T'))
  const { list, memory } = open(ada, id)
  await settled(list)
  expect([names(list), list.active()?.name]).toEqual([['New', 'Used', 'Old'], 'Used'])

  list.setActiveId(made.Old!.id)
  list.setQuery('new')
  list.setError('Not now.')
  await vi.waitUntil(() => names(list).length === 1)
  expect([list.active()?.name, list.error()]).toEqual(['Old', 'Not now.'])
  list.selectProject(other.id)
  expect([list.items(), list.query(), list.active()]).toEqual([[], '', undefined])
  await settled(list)
  expect([list.active(), list.hasMore()]).toEqual([undefined, false])
  list.selectProject(id)
  await settled(list)
  expect([list.active()?.name, memory.workflowForProject(id)]).toEqual(['Old', made.Old!.id])
})

test('a remembered workflow is found beyond the first page, or forgotten when it is gone', async () => {
  const ada = kit.person()
  const { token } = ada.session
  const { id, made } = await seed(ada, ...Array.from({ length: 22 }, (_, index) => `W${index + 1}`))
  const first = made.W1!
  const { list, memory } = open(ada, '')
  memory.rememberWorkflow(id, first.id)
  list.selectProject(id)
  await settled(list)
  expect([list.active()?.name, names(list).length, names(list).at(-1)]).toEqual(['W1', 21, 'W1'])

  // If the remembered workflow cannot be loaded because of an error, it has not been deleted and must not be
  // forgotten.
  list.selectProject('')
  kit.main.files.clear()
  kit.cloud.answer('GET /projects/*/workflows/*', { status: 500 })
  list.selectProject(id)
  await settled(list)
  expect([list.active()?.name, memory.workflowForProject(id)]).toEqual(['W22', first.id])

  await api.destroyWorkflow(token, id, first.id)
  list.selectProject('')
  list.selectProject(id)
  await settled(list)
  expect([list.active()?.name, memory.workflowForProject(id)]).toEqual(['W22', made.W22!.id])
})

test('answers for a project that was left change nothing', async () => {
  const ada = kit.person()
  const [left, next] = [await seed(ada, 'Left'), await seed(ada, 'Next')]
  const { list, memory } = open(ada, left.id)
  await settled(list)
  const page = kit.cloud.hold('GET /projects/*/workflows')
  const archived = kit.cloud.hold('POST /projects/*/workflows/*/archive')
  const saved = kit.cloud.hold('POST /projects/*/workflows')
  const answers = [list.refresh(), list.archive(left.made.Left!), list.save(input('Late'))]
  await Promise.all([page.arrived, archived.arrived, saved.arrived])
  list.selectProject(next.id)
  page.release()
  archived.release()
  saved.release()
  await Promise.all(answers)
  await settled(list)
  expect([names(list), list.active()?.name]).toEqual([['Next'], 'Next'])
  expect(memory.workflowForProject(left.id)).toBe(left.made.Left!.id)
})

test('changes show at once, and only those that the workflow allows are sent', async () => {
  const ada = kit.person()
  const { id, made } = await seed(ada, 'One', 'Two')
  const { list, memory } = open(ada, id)
  await settled(list)
  list.adjustActiveTasks(made.One!.id, -1)
  list.adjustActiveTasks(made.One!.id, 2)
  expect(list.items().map(({ activeTasks }) => activeTasks)).toEqual([0, 2])

  expect(await list.restore(made.One!)).toBeUndefined()
  expect(await list.finish({ ...made.One!, canEdit: false })).toBeUndefined()
  await list.archive(made.Two!)
  expect([names(list), list.active()?.status]).toEqual([['One', 'Two'], 'archived'])
  const saved = await list.save(input('Three'))
  expect([list.active(), memory.workflowForProject(id)]).toEqual([saved, saved.id])
  await list.destroy(saved)
  expect([list.active()?.name, memory.workflowForProject(id)]).toEqual(['One', made.One!.id])
  for (const workflow of list.items()) await list.destroy(workflow)
  expect([list.active(), memory.workflowForProject(id)]).toEqual([undefined, ''])
  const file = `users/${ada.user.id}/projects/${id}/workflows.json`
  expect(JSON.parse(kit.main.files.get(file)!)).toMatchObject({ items: [], query: '', nextCursor: null })
})

test('the order is by state, then by age; undated workflows follow', () => {
  const workflow = (id: string, status: Workflow['status'], createdAt?: string, activeTasks = 0) =>
    ({ id, status, createdAt, activeTasks }) as Workflow
  const sorted = sortWorkflows([
    workflow('finished', 'finished', '2027'),
    workflow('undated', 'active'),
    workflow('archived', 'archived', '2027'),
    workflow('a', 'active', '2026'),
    workflow('b', 'active', '2026'),
  ])
  expect(sorted.map(({ id }) => id)).toEqual(['b', 'a', 'undated', 'archived', 'finished'])
  expect(defaultActiveWorkflowId(sorted)).toBe('b')
  expect(
    defaultActiveWorkflowId([workflow('done', 'finished', '', 3), workflow('used', 'active', '', 1)]),
  ).toBe('used')
  expect(defaultActiveWorkflowId([])).toBe('')
})
