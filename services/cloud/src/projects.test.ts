import { expect, test } from 'vitest'
import { openCloud, taskList } from './testing/people.ts'

test('somebody invited sees a project after signing up, may do what a member may, and leaves it', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const tasks = await taskList(ann, [' Bob@Example.com', 'ANN@example.com', 'bob@example.com'])
  const [, , projectId, , workflowId] = tasks.split('/')
  const project = `/projects/${projectId}`
  const members = (await ann(`GET ${project}`)).body.project.members
  expect(members.map((member: { userId: string; email: string }) => [member.email, member.userId])).toEqual([
    ['ann@example.com', ann.user.id],
    ['bob@example.com', ''],
  ])
  const { task } = (await ann(`POST ${tasks}`, { title: 'Hers' })).body

  const bob = cloud.person('bob')
  const listed = (await bob('GET /projects')).body.items
  expect(listed).toMatchObject([{ id: projectId, role: 'member', canEdit: false, canLeave: true }])
  const own = (await bob(`POST ${tasks}`, { title: 'His' })).body.task
  const message = { id: 'm', role: 'user', author: 'Bob', body: 'x', createdAt: '10:00' }
  const table: [string, unknown, number][] = [
    [`PATCH ${project}`, { name: 'Mine' }, 403],
    [`POST ${project}/archive`, undefined, 403],
    [`POST ${project}/destroy`, undefined, 403],
    [`PATCH ${project}/workflows/${workflowId}`, { name: 'Mine' }, 403],
    [`POST ${tasks}/${task.id}/finish`, undefined, 403],
    [`POST ${tasks}/${task.id}/messages`, { messages: [message] }, 403],
    [`GET ${tasks}/${task.id}/messages`, undefined, 200],
    [`POST ${tasks}/${task.id}/todos`, { title: 'See to it' }, 200],
    [`POST ${tasks}/${own.id}/messages`, { messages: [message] }, 200],
    [`POST ${tasks}/${own.id}/finish`, undefined, 200],
  ]
  for (const [call, body, status] of table)
    expect([call, (await bob(call, body)).status]).toEqual([call, status])
  expect((await ann(`PATCH ${tasks}/${own.id}`, { title: 'Ours' })).body.task).toMatchObject({
    title: 'Ours',
    status: 'finished',
    ownerUserId: bob.user.id,
  })

  expect((await bob(`POST ${project}/leave`)).status).toBe(200)
  expect((await bob(`GET ${project}`)).status).toBe(404)
  expect((await bob('GET /projects')).body.items).toEqual([])
  expect((await cloud.person('eve')(`GET ${tasks}`)).status).toBe(404)
})

test('an archived project takes no change until it is restored', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const project = (await taskList(ann)).split('/workflows')[0]
  expect((await ann(`POST ${project}/restore`)).status).toBe(409)
  const archived = (await ann(`POST ${project}/archive`)).body.project
  expect(archived).toMatchObject({
    isArchived: true,
    archivedByUserId: ann.user.id,
    canRestore: true,
    canEdit: false,
  })
  expect((await ann(`PATCH ${project}`, { name: 'New' })).status).toBe(409)
  expect((await ann(`POST ${project}/workflows`, { name: 'New' })).status).toBe(409)
  expect((await ann('GET /projects')).body.items).toEqual([])
  expect((await ann('GET /projects?includeArchived=true')).body.items).toHaveLength(1)
  expect((await ann(`POST ${project}/restore`)).body.project.archivedAt).toBeNull()
})
