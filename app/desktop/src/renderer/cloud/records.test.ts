import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Cloud, startCloud } from '@quillmere/cloud/server'
import type { Task, TaskTodo, Workflow } from '@quillmere/domain/cloud-records'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { installMemoryBridge } from '../lib/testing/memory-bridge.ts'
import { taskInput } from '../lib/testing/signed-in.ts'
import { ApiRequestError, apiJson } from './client.ts'
import * as tasks from './tasks.ts'
import * as todos from './todos.ts'
import * as workflows from './workflows.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmere-cloud-'))
let cloud: Cloud
let token: string
let project: string
let workflow: Workflow
let task: Task
let todo: TaskTodo

const workflowInput = { name: 'Spring', description: '', workflowRules: '' }
const projectInput = {
  name: 'Mere',
  repositoryUrl: 'https://example.com/mere.git',
  projectRules: '',
  preferredLanguage: 'en-US',
  memberEmails: [],
}

beforeAll(async () => {
  cloud = await startCloud({ dataFolder: folder, pageOrigin: 'https://app.quillmere.localhost' })
  installMemoryBridge({ apiUrl: cloud.url })
  const user = { email: 'ada@example.com', password: 'secret-password', displayName: 'Ada' }
  token = cloud.account(user).session.token
  const answer = await apiJson<{ project: { id: string } }>('/projects', {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify(projectInput),
  })
  project = answer!.project.id
  workflow = await workflows.createWorkflow(token, project, workflowInput)
  task = await tasks.createTask(token, project, workflow.id, taskInput('Fix it'))
  todo = await todos.createTaskTodo(token, project, workflow.id, task.id, { title: 'Look' })
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true })
})

const P = () => `/projects/${project}`
const W = () => `${P()}/workflows/${workflow.id}`
const T = () => `${W()}/tasks/${task.id}`

type Case = [request: () => string, call: () => Promise<unknown>, answer: unknown, body?: unknown]
const cases: Case[] = [
  [
    () => `GET ${P()}/workflows?limit=20`,
    () => workflows.listWorkflows(token, project),
    { items: [{ name: 'Spring' }], nextCursor: null },
  ],
  [
    () => `GET ${P()}/workflows?limit=5&q=none%20such`,
    () => workflows.listWorkflows(token, project, { limit: 5, q: ' none such ' }),
    { items: [], nextCursor: null },
  ],
  [
    () => `GET ${W()}`,
    () => workflows.getWorkflow(token, project, workflow.id),
    { id: expect.any(String), status: 'active' },
  ],
  [
    () => `PATCH ${W()}`,
    () => workflows.updateWorkflow(token, project, workflow.id, { ...workflowInput, name: 'Summer' }),
    { name: 'Summer' },
    { ...workflowInput, name: 'Summer' },
  ],
  [
    () => `POST ${W()}/archive`,
    () => workflows.archiveWorkflow(token, project, workflow.id),
    { status: 'archived' },
  ],
  [
    () => `POST ${W()}/restore`,
    () => workflows.restoreWorkflow(token, project, workflow.id),
    { status: 'active' },
  ],
  [
    () => `GET ${W()}/tasks?scope=all&limit=20&q=fix`,
    () => tasks.listTasks(token, project, workflow.id, { scope: 'all', q: ' fix ' }),
    { items: [{ title: 'Fix it' }], nextCursor: null },
  ],
  [
    () => `GET ${W()}/tasks?scope=mine&limit=20&status=finished`,
    () => tasks.listTasks(token, project, workflow.id, { scope: 'mine', status: 'finished' }),
    { items: [] },
  ],
  [() => `GET ${T()}`, () => tasks.getTask(token, project, workflow.id, task.id), { title: 'Fix it' }],
  [
    () => `PATCH ${T()}`,
    () => tasks.updateTask(token, project, workflow.id, task.id, { isTop: true }),
    { isTop: true },
    { isTop: true },
  ],
  [
    () => `POST ${T()}/review`,
    () => tasks.reviewTask(token, project, workflow.id, task.id),
    { status: 'review' },
  ],
  [
    () => `POST ${T()}/archive`,
    () => tasks.archiveTask(token, project, workflow.id, task.id),
    { status: 'archived' },
  ],
  [
    () => `POST ${T()}/restore`,
    () => tasks.restoreTask(token, project, workflow.id, task.id),
    { status: 'active' },
  ],
  [
    () => `POST ${T()}/finish`,
    () => tasks.finishTask(token, project, workflow.id, task.id),
    { status: 'finished' },
  ],
  [
    () => `GET ${P()}/todos?limit=50`,
    () => todos.listProjectTodos(token, project),
    { items: [{ title: 'Look', ownerName: 'Ada', ownerEmail: 'ada@example.com' }] },
  ],
  [
    () => `GET ${T()}/todos?limit=50&status=todo&kind=bug&ownerUserId=a%2Fb`,
    () =>
      todos.listTaskTodos(token, project, workflow.id, task.id, {
        status: 'todo',
        kind: 'bug',
        ownerUserId: 'a/b',
      }),
    { items: [] },
  ],
  [
    () => `PATCH ${T()}/todos/${todo.id}`,
    () => todos.updateTaskTodo(token, project, workflow.id, task.id, todo.id, { status: 'resolved' }),
    { status: 'resolved', ownerName: 'Ada' },
    { status: 'resolved' },
  ],
  [
    () => `DELETE ${T()}/todos/${todo.id}`,
    () => todos.deleteTaskTodo(token, project, workflow.id, task.id, todo.id),
    undefined,
  ],
  [() => `POST ${T()}/destroy`, () => tasks.destroyTask(token, project, workflow.id, task.id), undefined],
  [
    () => `POST ${W()}/finish`,
    () => workflows.finishWorkflow(token, project, workflow.id),
    { status: 'finished' },
  ],
  [() => `POST ${W()}/destroy`, () => workflows.destroyWorkflow(token, project, workflow.id), undefined],
]

test('each call sends what the service takes and gives its answer without empty fields', async () => {
  for (const [request, call, expected, body] of cases) {
    const answer = await call()
    const last = cloud.requests().at(-1)!
    const query = Object.entries(last.query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    const sent = `${last.method} ${last.path}${query.length ? `?${query.join('&')}` : ''}`
    expect(sent).toBe(request())
    expect(last.body || undefined, sent).toEqual(body)
    if (expected) expect(answer, sent).toMatchObject(expected)
    else expect(answer, sent).toBeUndefined()
    expect(JSON.stringify(answer ?? '').replace('"nextCursor":null', ''), sent).not.toContain(':null')
  }
})

test('ids stay one segment of the path, and the service refuses in its own words', async () => {
  for (const id of ['a/b c', '..', '?x#y', 'ä%2F']) {
    const error = await tasks.getTask(token, project, id, 'task').catch((error) => error)
    expect(error, id).toBeInstanceOf(ApiRequestError)
    expect(error.status, id).toBe(404)
    expect(cloud.requests().at(-1)!.path.split('/'), id).toHaveLength(7)
  }
  await expect(workflows.listWorkflows('wrong', project)).rejects.toThrow('Your session has ended.')
})

test('an answer without the record that was asked for is a failure', async () => {
  cloud.answer('GET /projects/*/workflows/*', { status: 200, body: {} })
  await expect(workflows.getWorkflow(token, 'p', 'w')).rejects.toThrow('without the workflow')
})
