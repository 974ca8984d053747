import { expect, test } from 'vitest'
import { openCloud, taskList } from './testing/people.ts'

test('a list read page by page skips nothing that was there all the time', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const tasks = await taskList(ann)
  const ids: string[] = []
  for (let index = 0; index < 12; index++)
    ids.push((await ann(`POST ${tasks}`, { title: `Task ${index}` })).body.task.id)
  // The list is sorted from new to old, so the first page contains the last four tasks.
  const read = async (cursor?: string) =>
    (await ann(`GET ${tasks}?scope=mine&limit=4${cursor ? `&cursor=${cursor}` : ''}`)).body
  const seen = new Set<string>()
  let page = await read()
  const note = () => {
    for (const { id } of page.items) seen.add(id)
  }
  note()
  expect([...seen]).toEqual([11, 10, 9, 8].map((index) => ids[index]))

  await ann(`POST ${tasks}`, { title: 'New' })
  await ann(`POST ${tasks}/${ids[9]}/destroy`)
  await ann(`POST ${tasks}/${ids[7]}/destroy`)
  // Move one task from the end of the list to the top, and one from the top to the end.
  await ann(`PATCH ${tasks}/${ids[1]}`, { isTop: true })
  await ann(`POST ${tasks}/${ids[11]}/finish`)
  while (page.nextCursor) {
    page = await read(page.nextCursor)
    note()
  }
  const stayed = ids.filter((_, index) => index !== 7 && index !== 9)
  expect(stayed.filter((id) => !seen.has(id))).toEqual([])
  expect((await ann(`GET ${tasks}?cursor=nonsense`)).status).toBe(400)
})

test('open tasks are counted right and display numbers never come twice, with two clients at once', async () => {
  const cloud = await openCloud()
  const ann = cloud.person('ann')
  const also = cloud.person('ann')
  const tasks = await taskList(ann)
  const workflow = tasks.replace(/\/tasks$/, '')
  const made = await Promise.all(
    Array.from({ length: 8 }, (_, index) =>
      (index % 2 ? ann : also)(`POST ${tasks}`, { title: `T${index}` }),
    ),
  )
  const [a, b, c] = made.map(({ body }) => `${tasks}/${body.task.id}`)
  expect((await ann(`POST ${workflow}/finish`)).status).toBe(409)
  await Promise.all([
    ann(`POST ${a}/finish`),
    also(`POST ${a}/archive`),
    ann(`POST ${b}/review`),
    also(`POST ${c}/destroy`),
  ])
  expect((await ann(`GET ${workflow}`)).body.workflow.activeTasks).toBe(6)
  await ann(`POST ${a}/restore`)
  expect((await ann(`GET ${workflow}`)).body.workflow.activeTasks).toBe(7)
  const last = (await ann(`POST ${tasks}`, { title: 'Last' })).body.task
  expect([...made.map(({ body }) => body.task.displayNo), last.displayNo].sort()).toEqual([
    1, 2, 3, 4, 5, 6, 7, 8, 9,
  ])
})
