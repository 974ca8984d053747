import type { AuthSession, Task } from '@quillmere/domain/cloud-records'
import { createSignal } from 'solid-js'
import { expect, test, vi } from 'vitest'
import { createProject } from '../cloud/projects.ts'
import * as api from '../cloud/tasks.ts'
import { createWorkflow } from '../cloud/workflows.ts'
import { settled, taskInput, useCloud } from '../lib/testing/signed-in.ts'
import { createWorkspaceSelectionMemory } from '../projects/selection-memory.ts'
import { createTaskController, type TaskController } from './controller.ts'

const kit = useCloud()
const titles = (list: TaskController) => list.items().map(({ title }) => title)

/** Creates a project with two workflows. The first one contains a task for each title, and its list is opened. */
async function open(person: AuthSession, ...tasks: string[]) {
  const { token } = person.session
  const guest = kit.person('bob')
  const project = await createProject(token, {
    name: 'Mere',
    repositoryUrl: 'u',
    projectRules: '',
    preferredLanguage: 'en-US',
    memberEmails: [guest.user.email],
  })
  const workflow = { name: 'W', description: '', workflowRules: '' }
  const [first, second] = [
    await createWorkflow(token, project.id, workflow),
    await createWorkflow(token, project.id, workflow),
  ]
  const made: Record<string, Task> = {}
  for (const title of tasks) made[title] = await api.createTask(token, project.id, first.id, taskInput(title))
  const memory = createWorkspaceSelectionMemory()
  const onActiveTaskDelta = vi.fn()
  const list = kit.open(person, (authSession) => {
    const [workflowId, selectWorkflow] = createSignal(first.id)
    const controller = createTaskController(
      authSession,
      () => project.id,
      workflowId,
      onActiveTaskDelta,
      memory,
    )
    return { ...controller, selectWorkflow }
  })
  await settled(list)
  /** Returns by how much the number of open tasks has changed in all workflows together. */
  const delta = () => onActiveTaskDelta.mock.calls.reduce((sum, [, step]) => sum + step, 0)
  return { list, made, memory, project, first, second, guest, delta }
}

test('each scope and state has its list; pins count in the own one', async () => {
  const ada = kit.person()
  const { list, made, project, first, guest } = await open(ada, 'Old', 'New')
  await api.createTask(guest.session.token, project.id, first.id, taskInput('Theirs'))
  expect([titles(list), list.active()]).toEqual([['New', 'Old'], undefined])
  await list.toggleTop(made.Old!)
  expect(titles(list)).toEqual(['Old', 'New'])
  list.setActiveId(made.Old!.id)

  list.setFilter('all')
  expect([titles(list), list.active()]).toEqual([[], undefined])
  await settled(list)
  expect([titles(list), list.active()?.title]).toEqual([['Theirs', 'New', 'Old'], 'Old'])
  expect(list.items().some(({ isTop }) => isTop)).toBe(false)
  expect(await list.toggleTop(list.items()[1]!)).toBeUndefined()

  list.setFilter('mine')
  list.setStatusFilter('active')
  await settled(list)
  await list.review(list.active()!)
  expect([titles(list), list.active()]).toEqual([['New'], undefined])
})

test('the task that was open last opens again also where a filter hides it, until it is gone', async () => {
  const ada = kit.person()
  const { list, made, memory, first, second, project } = await open(ada, 'Done', 'New')
  const done = made.Done!
  list.setActiveId(done.id)
  await list.finish(done)
  list.setStatusFilter('active')
  await settled(list)
  expect([titles(list), list.active()?.status]).toEqual([['New'], 'finished'])
  // The finished task is open, but hidden by the filter. Updating it must not close it.
  await list.refreshOne(done.id)
  await list.syncBranch(done, ' task/other ')
  expect([titles(list), list.active()?.workingBranch]).toEqual([['New'], 'task/other'])

  list.selectWorkflow(second.id)
  await settled(list)
  await api.destroyTask(ada.session.token, project.id, first.id, done.id)
  list.selectWorkflow(first.id)
  await settled(list)
  expect([list.active(), memory.taskForWorkflow(project.id, first.id)]).toEqual([undefined, ''])
})

test('a choice made while the remembered task is fetched stays', async () => {
  const ada = kit.person()
  const { list, made, first, second } = await open(ada, 'One', 'Two')
  list.setActiveId(made.One!.id)
  list.selectWorkflow(second.id)
  list.setStatusFilter('finished')
  list.selectWorkflow(first.id)
  const fetched = kit.cloud.hold('GET /projects/*/workflows/*/tasks/*')
  await fetched.arrived
  list.setActiveId(made.Two!.id)
  fetched.release()
  await settled(list)
  expect(list.activeId()).toBe(made.Two!.id)
})

test('actions move the count of open tasks and reach only the list of their workflow', async () => {
  const ada = kit.person()
  const { list, made, memory, project, first, second, delta } = await open(ada, 'One', 'Two')
  const created = await list.save(taskInput('Three'))
  expect([delta(), list.active(), memory.taskForWorkflow(project.id, first.id)]).toEqual([
    1,
    created,
    created.id,
  ])
  const archived = await list.archive(made.One!)
  expect(delta()).toBe(0)
  await list.restore((await list.review((await list.restore(archived!))!))!)
  expect(delta()).toBe(1)
  expect(await list.review({ ...made.Two!, canEdit: false })).toBeUndefined()

  const late = kit.cloud.hold('POST /projects/*/workflows/*/tasks/*/finish')
  const [saving, finishing] = [list.save(taskInput('Late')), list.finish(made.Two!)]
  await late.arrived
  list.selectWorkflow(second.id)
  late.release()
  await Promise.all([saving, finishing])
  await settled(list)
  expect([titles(list), list.active(), delta()]).toEqual([[], undefined, 1])
  // An agent's turn can end, and report a new branch, while the user has another workflow open.
  expect((await list.syncBranch(made.One!, 'task/moved')).workingBranch).toBe('task/moved')
  expect(titles(list)).toEqual([])
})

test('a new tracking branch leaves what a colleague has written meanwhile', async () => {
  const ada = kit.person()
  const { list, made } = await open(ada, 'One')
  const old = made.One!
  const renamed = await list.save({ ...taskInput('Better title'), description: 'Better text' }, old)
  const { title, description, trackingBranch } = await list.syncTrackingBranch(old, 'origin/other')
  expect({ title, description, trackingBranch }).toEqual({
    title: renamed.title,
    description: 'Better text',
    trackingBranch: 'origin/other',
  })
})

test('one task is read again without undoing what happened meanwhile', async () => {
  const ada = kit.person()
  const { list, made, delta } = await open(ada, 'One', 'Two')
  const read = () => kit.cloud.hold('GET /projects/*/workflows/*/tasks/*')
  const [first, second] = [read(), read()]
  const refreshing = list.refreshOne(made.One!.id)
  await first.arrived
  const again = list.refreshOne(made.Two!.id)
  await second.arrived
  await list.archive(made.One!)
  await list.destroy(made.Two!)
  first.release()
  second.release()
  await Promise.all([refreshing, again])
  expect(list.items().map(({ title, status }) => [title, status])).toEqual([['One', 'archived']])
  expect(delta()).toBe(-2)
  expect(await list.refreshOne(made.Two!.id)).toBeUndefined()
  expect(list.error()).toMatch(/does not exist/)
})

test('a task that cannot be read without a network is no trouble any more when the cloud is back', async () => {
  const { list, made } = await open(kit.person(), 'One')
  const { id } = made.One!
  await kit.cloud.offline(true)
  await list.refreshOne(id)
  expect(list.error()).toBe('Quillmere cannot be reached. Check your network connection.')
  await kit.cloud.offline(false)
  await list.refreshOne(id)
  expect(list.error()).toBe('')
})
