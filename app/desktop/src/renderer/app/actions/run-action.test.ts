import { expect, test, vi } from 'vitest'
import { useCloud } from '../../lib/testing/signed-in.ts'
import { openWork, seedTasks } from '../turns/testing/open-work.ts'

const kit = useCloud()

test('the column tells why an action failed until the next one, and never the next user', async () => {
  const ada = kit.person()
  const [task] = await seedTasks(ada, 'one')
  const { page, taskActions, handleLogout } = await openWork(kit, ada, [task!])
  vi.stubGlobal('confirm', () => true)
  const review = 'POST /projects/*/workflows/*/tasks/*/review'
  const refusal = { status: 500, body: { error: { message: 'Try later.' } } }
  kit.cloud.answer(review, refusal)
  await taskActions.reviewTask(task!)
  expect(page.tasks.error()).toBe('Try later.')
  await taskActions.reviewTask(task!)
  expect([page.tasks.error(), page.tasks.active()?.status]).toEqual(['', 'review'])

  const late = kit.cloud.hold(review)
  kit.cloud.answer(review, refusal)
  const failing = taskActions.reviewTask(task!)
  await late.arrived
  handleLogout()
  page.session.setAuthSession(kit.person('bob'))
  late.release()
  await failing
  expect(page.tasks.error()).toBe('')
})
