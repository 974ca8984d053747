// Projects and workflows in the columns of the real window, operated with the keyboard alone.
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { caller, type Person } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'
import { answer } from './testing/questions.ts'

declare const quillmere: DesktopBridge

let app: Driven
let page: Page
let ann: Person

beforeAll(async () => {
  await build()
  app = await openApplication()
  page = app.page
  const person = (name: string) =>
    app.cloud.account({ email: `${name}@example.com`, password: 'password-1', displayName: name })
  const account = person('ann')
  ann = caller(app.cloud.url, account.session.token)
  const bob = caller(app.cloud.url, person('bob').session.token)
  const project = { repositoryUrl: 'git@example.com:team/app.git' }
  await bob('POST /projects', { ...project, name: 'Shared', memberEmails: ['ann@example.com'] })
  for (const name of ['Old', 'New']) await ann('POST /projects', { ...project, name })
  await page.evaluate((session) => quillmere.session.save(session, null), account)
  await page.reload()
  await card('New').waitFor()
})
afterAll(() => app?.close())

const card = (name: string) => page.locator('.project-card').getByRole('button', { name, exact: true })
const projects = () => page.locator('.project-card h3').allInnerTexts()
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  )
const workflows = () => page.locator('.workflow-trigger')
const option = (name: string) => page.getByRole('option', { name })

test('a project is found, opened, archived and brought back, and the focus stays with it', async () => {
  await page.getByRole('searchbox', { name: 'Search projects' }).fill('sha')
  await expect.poll(projects).toEqual(['Shared'])
  await press('Control+A', 'Delete')
  await expect.poll(projects).toEqual(['New', 'Old', 'Shared'])

  await card('Shared').focus()
  await press('ArrowRight', 'Enter')
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual(['Leave Project'])
  await press('Escape')

  await card('New').focus()
  await press('Space', 'ArrowRight', 'Enter', 'ArrowDown')
  expect(await focused()).toBe('Archive')
  await press('Enter')
  await expect.poll(projects).toEqual(['Old', 'Shared', 'New'])
  expect(await focused()).toBe('Project actions for New')
  await press('Enter')
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual(['Restore', 'Destroy'])
  await press('Enter')
  await expect.poll(projects).toEqual(['New', 'Old', 'Shared'])
  expect(await card('New').getAttribute('aria-current')).toBe('true')
})

test('what is chosen can be told in forced colours, too', async () => {
  await page.emulateMedia({ forcedColors: 'active' })
  const ground = (name: string) =>
    page
      .locator('.project-card', { hasText: name })
      .evaluate((card) => getComputedStyle(card).backgroundColor)
  await expect.poll(() => ground('New')).not.toBe(await ground('Old'))
  await page.emulateMedia({ forcedColors: null })
})

test('a workflow is made, found and chosen, and what the service refuses is said', async () => {
  await workflows().focus()
  for (let count = 1; count <= 8; count++) {
    await press('Enter')
    // If there is no workflow yet, the dialog for the first one opens directly. Otherwise the button has to be pressed.
    if (count > 1) {
      await page.getByRole('button', { name: 'Create workflow' }).focus()
      await press('Enter')
    }
    await press('Enter')
    expect(await page.getByRole('alert').innerText()).toBe('Name is required.')
    await page.keyboard.type(`Flow ${count}`)
    await press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(await focused()).toBe('Workflows')
    expect(await workflows().innerText()).toContain(`#${count} Flow ${count}`)
  }

  await press('ArrowDown')
  expect(await focused()).toContain('#8 Flow 8')
  await press('ArrowUp')
  expect(await focused()).toContain('#1 Flow 1')
  await page.getByRole('searchbox', { name: 'Search workflows' }).focus()
  await page.keyboard.type('Flow 3')
  await expect.poll(() => page.getByRole('option').count()).toBe(2)
  expect(await option('#8 Flow 8').getAttribute('aria-selected')).toBe('true')
  await press('ArrowDown', 'ArrowDown', 'Enter')
  expect(await workflows().innerText()).toContain('#3 Flow 3')
  expect(await focused()).toBe('Workflows')

  const { projectId, id } = await activeWorkflow()
  await ann(`POST /projects/${projectId}/workflows/${id}/tasks`, { title: 'Open' })
  await press('Tab', 'Enter', 'ArrowDown', 'ArrowDown')
  expect(await focused()).toBe('Finish')
  await press('Enter')
  await answer(page, 'Finish')
  await expect.poll(() => page.getByRole('alert').innerText()).toContain('open tasks')
})

test('one press makes one record, also when the connection breaks before the answer', async () => {
  const calls = 'POST /projects/*/workflows'
  const made = app.cloud.requests(calls).length
  app.cloud.cut(calls, 9)
  await workflows().click()
  await page.getByRole('button', { name: 'Create workflow' }).click()
  await page.keyboard.type('Once')
  await press('Enter')
  await page.getByText('Quillmere cannot be reached. Check your network connection.').waitFor()
  expect(app.cloud.requests(calls)).toHaveLength(made + 1)
  await press('Escape', 'Escape')
})

test('what was pressed is still under the pointer', async () => {
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  async function pressAndStay(pressed: Locator): Promise<void> {
    await page.waitForTimeout(300)
    const { x, y, width, height } = (await pressed.boundingBox())!
    const [left, top] = [x + width / 2, y + height / 2]
    await page.mouse.click(left, top)
    await page.waitForTimeout(300)
    const isThere = (element: Element, [left, top]: readonly [number, number]) =>
      element.contains(document.elementFromPoint(left, top))
    expect(await pressed.evaluate(isThere, [left, top] as const)).toBe(true)
  }
  for (const column of ['project', 'tasks'])
    for (let count = 0; count < 2; count++)
      await pressAndStay(page.getByRole('button', { name: new RegExp(`^(Collapse|Expand) ${column}$`) }))
  await button('Quick Messages').click()
  await pressAndStay(page.getByRole('button', { name: /^New - / }))
  await button('New Project').click()
  // Fields are missing, so the dialog stays open and names them.
  await pressAndStay(button('Create Project'))
  await page.keyboard.press('Escape')
})

test('nothing is said to be missing before anybody knows', async () => {
  const eve = app.cloud.account({ email: 'eve@example.com', password: 'password-1', displayName: 'Eve' })
  const slow = app.cloud.hold('GET /projects')
  await page.evaluate((session) => quillmere.session.save(session, null), eve)
  await page.reload()
  await slow.arrived
  await expect.poll(() => workflows().innerText()).toContain('Loading...')
  expect(await page.getByText('No tasks yet.').count()).toBe(0)
  slow.release()
  await page.getByText('No tasks yet.').waitFor()
  // Without a project, no workflow can be created.
  await workflows().click()
  expect(await page.getByRole('button', { name: 'Create workflow' }).isDisabled()).toBe(true)
  await press('Escape')
})

async function activeWorkflow(): Promise<{ projectId: string; id: string }> {
  const [project] = (await ann('GET /projects')).body.items.filter(
    ({ name }: { name: string }) => name === 'New',
  )
  const { items } = (await ann(`GET /projects/${project.id}/workflows`)).body
  return items.find(({ name }: { name: string }) => name === 'Flow 3')
}
