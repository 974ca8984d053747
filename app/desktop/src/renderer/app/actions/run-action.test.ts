import { expect, test, vi } from 'vitest'
import { destroyTask } from '../../cloud/tasks.ts'
import { useCloud } from '../../lib/testing/signed-in.ts'
import { answerQuestions } from '../../ui/testing/answer-questions.ts'
import { openWork, seedTasks } from '../prompts/testing/open-work.ts'

const kit = useCloud()

test('the column tells why an action failed until the next one', async () => {
  const ada = kit.person()
  const [task] = await seedTasks(ada, 'one')
  const { page, taskActions } = await openWork(kit, ada, [task!])
  answerQuestions()
  const review = 'POST /projects/*/workflows/*/tasks/*/review'
  kit.cloud.answer(review, { status: 500, body: { error: { message: 'Try later.' } } })
  await taskActions.reviewTask(task!)
  expect(page.tasks.error()).toBe('Try later.')
  await taskActions.reviewTask(task!)
  expect([page.tasks.error(), page.tasks.active()?.status]).toEqual(['', 'review'])
})

test('no card tells of a task what the cloud does not', async () => {
  const ada = kit.person()
  const [one, two, three] = await seedTasks(ada, 'one', 'two', 'three')
  const { page, taskActions } = await openWork(kit, ada, [one!, two!, three!])
  answerQuestions()
  const cards = () => page.tasks.items().map(({ title, status }) => `${title} ${status}`)
  // Another machine has already destroyed both tasks.
  const { token } = ada.session
  for (const { projectId, workflowId, id } of [one!, two!])
    await destroyTask(token, projectId, workflowId, id)
  await taskActions.finishTask(one!)
  expect([cards(), page.tasks.error()]).toEqual([['three active', 'two active'], 'This task does not exist.'])
  await taskActions.destroyTask(two!)
  expect([cards(), page.tasks.error()]).toEqual([['three active'], ''])

  // The response is lost, so the task's state is unknown until the cloud is reachable again.
  kit.cloud.cut('POST /projects/*/workflows/*/tasks/*/finish')
  await taskActions.finishTask(three!)
  expect(page.tasks.error()).not.toBe('')
  await page.projects.refresh()
  await vi.waitFor(() => expect([cards(), page.tasks.error()]).toEqual([['three finished'], '']))
})
