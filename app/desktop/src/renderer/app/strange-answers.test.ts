import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { callApi } from '../cloud/records.ts'
import { hurry, useCloud } from '../lib/testing/signed-in.ts'
import { openWork, seedTasks } from './prompts/testing/open-work.ts'

const kit = useCloud()
beforeEach(hurry)
const slow = { timeout: 60_000, interval: 20 }

const task = '/projects/*/workflows/*/tasks/*'
const calls = [
  'GET /me',
  'GET /projects',
  'GET /projects/*/workflows',
  'GET /projects/*/workflows/*/tasks',
  `GET ${task}`,
  `GET ${task}/messages`,
  `POST ${task}/messages`,
  `POST ${task}/destroy`,
  'POST /remote-commands/sync',
]
const page = '<html>Somebody else</html>'

/** Responses that do not come from the cloud, but from a proxy, a firewall or the login page of a hotel's network. */
test.each([
  [200, page],
  [200, ''],
  [401, page],
  [403, page],
  [404, page],
  [413, page],
  [502, page],
])('whoever answers everything with %i "%s" ends nothing, and all goes on after it', async (status, body) => {
  const ada = kit.person()
  const tasks = await seedTasks(ada, 'one')
  const { id, projectId, workflowId } = tasks[0]!
  const { page, type, turn, bodies, queue, history } = await openWork(kit, ada, tasks)
  await type('a')
  const a = await turn(1)
  await type('b')
  await vi.waitUntil(() => queue().length === 1, slow)

  for (const call of calls) kit.cloud.answer(call, { status, body }, 1000)
  kit.cloud.sendCommand({ taskId: id, prompt: 'c' })
  page.agent.appendSystemMessage(id, 'A note')
  await history.loadRecentMessages(tasks[0])
  await Promise.all([page.projects.refresh(), page.workflows.refresh(), page.tasks.refresh()])
  await page.tasks.refreshOne(id)
  await expect(page.tasks.destroy(page.tasks.items()[0]!)).rejects.toThrow(/^Quillmere /)
  await new Promise((done) => setTimeout(done, 3000))
  expect(page.session.authSession()).toEqual(ada)
  expect([page.tasks.items().length, page.isTaskTurnRunningForTask(id), queue()]).toEqual([1, true, ['b']])
  expect(page.workspaceBindings.bindingForTask(id)).toBeDefined()

  kit.cloud.calm()
  a.end({ finalMessage: 'A' })
  const b = await turn(2)
  b.end({ finalMessage: 'B' })
  const c = await turn(3)
  c.end({ finalMessage: 'C' })
  await vi.waitUntil(() => bodies().includes('assistant: C'), slow)
  const path = `/projects/${projectId}/workflows/${workflowId}/tasks/${id}/messages?limit=100`
  const inCloud = async () =>
    (await callApi<{ items: { role: string; body: string }[] }>(ada.session.token, 'GET', path))!.items
  await vi.waitUntil(async () => (await inCloud()).length === bodies().length, slow)
  expect((await inCloud()).map(({ role, body }) => `${role}: ${body}`)).toEqual(bodies())
})

test('while one list cannot be read and all else works, the page stays calm', async () => {
  const ada = kit.person()
  const { page } = await openWork(kit, ada, await seedTasks(ada, 'one'))
  kit.cloud.answer('GET /projects/*/workflows', { status: 200, body: '<html>Filtered</html>' }, 1000)
  kit.cloud.cut('GET /me/usage', 1000)
  await page.workflows.refresh()
  const before = kit.cloud.requests().length
  await new Promise((done) => setTimeout(done, 5000))
  expect(kit.cloud.requests().length - before).toBeLessThan(20)
})

test('what a firewall minds in one message does not hold up the others', async () => {
  const ada = kit.person()
  const tasks = await seedTasks(ada, 'one')
  const { id, projectId, workflowId } = tasks[0]!
  const { page, prompts } = await openWork(kit, ada, tasks)
  let passed = 0
  const realNow = Date.now.bind(Date)
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => realNow() + passed)
  onTestFinished(() => clock.mockRestore())
  const refreshAMinuteLater = () => {
    passed += 60_000
    return page.tasks.refresh()
  }
  // Start a minute later: an outage in another test may have been so recent that the next one would not count.
  await refreshAMinuteLater()
  const path = `/projects/${projectId}/workflows/${workflowId}/tasks/${id}/messages`
  const inCloud = async () =>
    (await callApi<{ items: { body: string }[] }>(ada.session.token, 'GET', path))!.items.map(
      ({ body }) => body,
    )
  Object.assign(kit.cloud.quirks, { blocksScripts: true })
  onTestFinished(() => void Object.assign(kit.cloud.quirks, { blocksScripts: false }))
  const texts = ['One', '<script>Two</script>', 'Three', '<script>Four</script>', 'Five']
  for (const text of texts) prompts.appendWorkspaceSetupMessage(id, text)
  await vi.waitUntil(async () => (await inCloud()).length === 3, slow)
  expect(await inCloud()).toEqual(['One', 'Three', 'Five'])

  // A rejected message is not sent again with the next ones.
  const asked = kit.cloud.requests(`POST ${path}`).length
  prompts.appendWorkspaceSetupMessage(id, 'Six')
  await vi.waitUntil(async () => (await inCloud()).length === 4, slow)
  expect(kit.cloud.requests(`POST ${path}`)).toHaveLength(asked + 1)
  await refreshAMinuteLater()
  await new Promise((done) => setTimeout(done, 3000))
  expect(kit.cloud.requests(`POST ${path}`)).toHaveLength(asked + 1)
})
