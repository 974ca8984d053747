import { expect, test, vi } from 'vitest'
import { resetPassword, sendEmailCode } from '../cloud/account.ts'
import { useCloud } from '../lib/testing/signed-in.ts'
import { openWork, seedTasks } from './prompts/testing/open-work.ts'

const kit = useCloud()

test('a call that is refused while a new password ends the old session signs nobody out', async () => {
  const ada = kit.person()
  const { page } = await openWork(kit, ada, await seedTasks(ada, 'one'))
  let store = () => {}
  const storing = new Promise<void>((done) => {
    store = done
  })
  const save = vi.fn(() => storing)
  kit.main.bridge.session = { save } as never
  const { email } = ada.user
  await sendEmailCode({ email, purpose: 'reset_password' })
  const verificationCode = kit.cloud.emailCode(email, 'reset_password')!
  const changing = resetPassword({ email, password: 'another-secret', verificationCode }, ada.session.token)
  await vi.waitUntil(() => save.mock.calls.length)

  const asked = kit.cloud.requests('GET /me').length
  await page.tasks.refresh()
  await vi.waitUntil(() => kit.cloud.requests('GET /me').length > asked)
  await new Promise((done) => setTimeout(done, 50))
  expect(page.session.authSession()).toEqual(ada)
  store()
  const next = await changing
  page.session.setAuthSession(next)
  await new Promise((done) => setTimeout(done, 50))
  expect(page.session.authSession()).toEqual(next)
})
