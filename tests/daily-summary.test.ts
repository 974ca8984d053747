// The daily summary of a project in the real window, with a real repository and a real agent.
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { createOrigin } from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

let app: Driven

beforeAll(async () => {
  await build()
  app = await openApplication()
})
afterAll(() => app?.close())

test('a project is summed up from its tasks and commits, and the report is there after a restart', async () => {
  const account = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
  const call = caller(app.cloud.url, account.session.token)
  const repositoryUrl = createOrigin({ 'server/a.txt': 'one\ntwo\n' })
  const { project } = (await call('POST /projects', { name: 'Atlas', repositoryUrl, memberEmails: [] })).body
  const { workflow } = (await call(`POST /projects/${project.id}/workflows`, { name: 'Main' })).body
  const report = { headline: '登录已完成', body: '<img src=x onerror="document.title=1"> **Done**' }
  const tasks = `/projects/${project.id}/workflows/${workflow.id}/tasks`
  await call(`POST ${tasks}`, { title: `@say ${JSON.stringify(report)}` })
  await app.page.evaluate((session) => quillmere.session.save(session, null), account)
  await app.page.reload()

  const { page } = app
  await page.getByRole('button', { name: 'Daily Summary' }).click()
  // Set the end to tomorrow. The quick ranges end with the last full minute, so they would not include the commits that
  // were just made.
  const tomorrow = await page.evaluate(() => {
    const now = new Date()
    return new Date(now.getTime() + 86_400_000 - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
  })
  const end = page.getByLabel('End')
  // The parts of a date can be deleted and set one by one.
  await end.press('Backspace')
  expect(await end.inputValue()).toBe('')
  await end.press('ArrowUp')
  expect(await end.inputValue()).not.toBe('')
  await end.fill(tomorrow)
  await page.getByRole('button', { name: 'Generate' }).click()
  await page.getByRole('heading', { name: 'Summary generated' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Confirm' }).click()

  const showsReport = async () => {
    await app.page.getByRole('heading', { name: report.headline }).waitFor()
    await app.page.getByText(report.body).waitFor()
    const figures = app.page.locator('.key-figures')
    expect(await figures.innerText()).toMatch(/Active tasks\s+1\s[\s\S]*Commits\s+1\s[\s\S]*\+2 \/ -0/)
  }
  await showsReport()
  const member = page.getByRole('button', { name: /Ann.*Period work/ })
  await member.press('Enter')
  await page.getByRole('cell', { name: '@say' }).waitFor()

  // When another report is generated, it is shown from its top.
  const place = () => page.locator('.summary-detail').evaluate((detail) => detail.scrollTop)
  expect(await place()).toBeGreaterThan(0)
  await page.getByRole('button', { name: 'Generate' }).click()
  await page.getByRole('button', { name: 'Confirm' }).click()
  await expect.poll(place).toBe(0)

  await app.restart()
  await app.page.getByRole('button', { name: 'Daily Summary' }).click()
  await showsReport()
})
