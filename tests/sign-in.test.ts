// Signing in and out, in the real window with the local cloud service.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

const password = 'pass-word-of-ada'
const email = 'ada@example.com'
let app: Driven

beforeAll(async () => {
  await build()
  app = await openApplication()
})
afterAll(() => app?.close())

const field = (label: string, page = app.page) => page.getByLabel(label, { exact: true })
const press = (name: string, page = app.page) => page.getByRole('button', { name, exact: true }).click()
const signInScreen = (page = app.page) => page.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
const accountMenu = (page = app.page) => page.getByRole('button', { name: 'Account menu' })
const shell = (page = app.page) => accountMenu(page).waitFor()
const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  )
const signOut = async (page = app.page) => {
  await accountMenu(page).click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  await signInScreen(page)
}
const signIn = async (address = email, word = password) => {
  await field('Email').fill(address)
  await field('Password').fill(word)
  await press('Sign in')
  await shell()
}

test('a new user signs up with the keyboard alone and is still there after restarts and kills', async () => {
  const { page, cloud } = app
  await signInScreen()
  expect(await page.getByText('Stage').isVisible()).toBe(true)
  const { keyboard } = page
  await keyboard.press('Enter')
  expect(await page.getByRole('alert').innerText()).toBe('Email is required.')
  for (let stop = 0; stop < 3; stop++) await keyboard.press('Tab')
  await keyboard.press('Enter')
  await keyboard.type(' Ada@Example.com')
  await keyboard.press('Tab')
  await keyboard.type('Ada Lovelace')
  await keyboard.press('Tab')
  await keyboard.type(password)
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.getByRole('status').waitFor()
  expect(await field('Email').inputValue()).toBe(email)
  expect(cloud.requests('POST /auth/register')).toEqual([])
  // The field for the code has the focus. Paste the code with blanks around it, as when it is copied from an e-mail.
  await keyboard.insertText(` ${cloud.emailCode(email, 'register')}\t`)
  await keyboard.press('Enter')
  await shell()

  await app.kill('browser')
  await shell(await app.restart())
  await app.kill('main')
  await shell(await app.restart())
  await shell(await app.restart())
})

test('menus and dialogs close one by one and give the focus back', async () => {
  const { page } = app
  const { keyboard } = page
  await accountMenu().focus()
  await keyboard.press('Enter')
  const menu = page.getByRole('menu')
  await menu.waitFor()
  // In the menu, the arrow keys wrap at both ends.
  for (const key of ['End', 'ArrowDown', 'ArrowUp']) await keyboard.press(key)
  expect(await focused(page)).toBe('Sign out')
  await keyboard.press('Escape')
  expect(await menu.count()).toBe(0)
  expect(await focused(page)).toBe('Account menu')

  for (const key of ['Enter', 'End', 'ArrowUp', 'Enter']) await keyboard.press(key)
  const about = page.getByRole('dialog', { name: 'About Quillmere' })
  await about.waitFor()
  for (const expected of ['support@quillmere.example', 'Close About', 'support@quillmere.example']) {
    await keyboard.press('Tab')
    expect(await focused(page)).toBe(expected)
  }
  // In a text that is being composed with an input method, Escape only cancels the composition. The dialog stays open.
  await page.evaluate(() =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }),
    ),
  )
  expect(await about.count()).toBe(1)
  await keyboard.press('Escape')
  expect(await about.count()).toBe(0)
  expect(await focused(page)).toBe('Account menu')

  await accountMenu().click()
  await page.mouse.click(900, 300)
  expect(await menu.count()).toBe(0)
})

test('columns resize within their limits, also in a drag that leaves the window', async () => {
  const { page } = app
  await page.setViewportSize({ width: 1120, height: 720 })
  const column = page.locator('.column').first()
  const width = async () => (await column.boundingBox())!.width
  const resizer = page.getByRole('separator', { name: 'Resize project' })
  const box = (await resizer.boundingBox())!
  await page.mouse.move(box.x + 3, 300)
  await page.mouse.down()
  await page.mouse.move(3000, 300)
  await page.mouse.up()
  expect(await width()).toBe(340)
  await page.mouse.move(500, 300)
  expect(await width()).toBe(340)
  expect(await page.evaluate(() => document.body.className)).toBe('')

  await press('Collapse project')
  await expect.poll(width).toBe(81)
  await press('Expand project list')
  await expect.poll(width).toBe(340)
  await press('Collapse project')
  await expect.poll(width).toBe(81)
  await column.click({ position: { x: 40, y: 250 } })
  await expect.poll(width).toBe(340)
  await resizer.press('ArrowLeft')
  await expect.poll(width).toBe(324)
})

test('signing out works at once, also without a network, and holds after a kill', async () => {
  await app.cloud.offline(true)
  await signOut()
  await app.kill('main')
  await app.cloud.offline(false)
  await signInScreen(await app.restart())
})

test('whoever signs in while the old session is still being ended stays signed in', async () => {
  const { cloud } = app
  cloud.account({ email: 'bob@example.com', password, displayName: 'Bob' })
  await signIn()
  const leaving = cloud.hold('POST /auth/logout')
  await signOut()
  await leaving.arrived
  await signIn('bob@example.com')
  leaving.release()
  await expect.poll(() => cloud.requests('POST /auth/logout').at(-1)!.answeredAt).toBeTruthy()
  const page = await app.restart()
  await shell(page)
  expect(await accountMenu(page).innerText()).toBe('BO')
})

test('at start a refusal ends the session, a failing service does not', async () => {
  const { cloud } = app
  cloud.answer('GET /me', { status: 500 })
  await shell(await app.restart())
  await expect.poll(() => cloud.requests('GET /me').at(-1)!.status).toBe(500)
  await app.cloud.offline(true)
  await shell(await app.restart())
  await app.cloud.offline(false)
  cloud.endSessions('bob@example.com')
  await signInScreen(await app.restart())
  await signInScreen(await app.restart())
})

test('a session that ends while the window is open leads to the sign-in screen by itself', async () => {
  const { cloud } = app
  await signIn()
  const asked = cloud.requests('GET /me').length
  // Simulate that the user returns to the window again and again. Each time, the lists are loaded again.
  await app.page.evaluate(() => void setInterval(() => dispatchEvent(new Event('focus')), 100))
  // A single rejected request must not sign the user out.
  for (const [count, status] of [401, 403].entries()) {
    cloud.answer('GET /projects', { status })
    await expect.poll(() => cloud.requests('GET /me').length).toBe(asked + count + 1)
    await shell()
  }
  for (const call of ['GET /projects', 'GET /me']) cloud.answer(call, { status: 403 })
  await signInScreen()
  expect(cloud.requests('GET /me')).toHaveLength(asked + 3)
})

test('a late refusal of the old session does not touch the next user', async () => {
  const { cloud } = app
  await signIn()
  const late = cloud.hold('GET /me')
  cloud.answer('GET /me', { status: 401 })
  const page = await app.restart()
  await late.arrived
  await signOut(page)
  await signIn('bob@example.com')
  late.release()
  await expect.poll(() => cloud.requests('GET /me').at(-1)!.answeredAt).toBeTruthy()
  await page.waitForTimeout(100)
  expect(await accountMenu().innerText()).toBe('BO')
  await signOut(page)
})

test('a forgotten password is reset; what the service refuses is shown in its words', async () => {
  const { page, cloud } = app
  await press('Reset password')
  await field('Email').fill(email)
  // The user leaves the form before the response arrives. The late response must not change the form.
  const late = cloud.hold('POST /auth/email-code/send')
  await press('Send code')
  await late.arrived
  await press('Back to sign in')
  late.release()
  await expect.poll(() => cloud.requests('POST /auth/email-code/send').at(-1)!.answeredAt).toBeTruthy()
  await field('Password').fill('wrong password')
  await press('Sign in')
  await page.getByRole('alert').waitFor()
  expect(await field('Password').inputValue()).toBe('wrong password')

  await press('Reset password')
  await press('Send code')
  expect(await page.getByRole('alert').innerText()).toMatch(/Wait \d+ seconds/)
  cloud.answer('POST /auth/email-code/send', { status: 200, body: { cooldownSeconds: 30 } })
  await press('Send code')
  await field('New password').fill(`new-${password}`)
  await field('Confirm new password').fill(`new-${password}`)
  await field('Email code').fill('000000')
  const code = cloud.emailCode(email, 'reset_password')!
  if (code !== '000000') {
    await press('Reset password')
    await page.getByText('The verification code is wrong or has expired.').waitFor()
    await field('Email code').fill(code)
  }
  await press('Reset password')
  await shell()
})

test('the chosen language is there from the first moment, in every text', async () => {
  await app.page.evaluate(() => quillmere.cache.writeJson('app/language', 'zh-CN'))
  const page = await app.restart()
  await page.getByRole('button', { name: '账号菜单' }).click()
  await page.getByRole('menuitem', { name: '退出登录' }).click()
  await page.getByRole('button', { name: '登录', exact: true }).waitFor()
  expect(await page.evaluate(() => document.documentElement.lang)).toBe('zh-CN')
})

test('neither token nor password lies in any file of the home folder', async () => {
  const { token } = app.cloud.account({ email, password, displayName: '' }).session
  await app.page.evaluate(
    (token) =>
      quillmere.session.save(
        { session: { token, expiresAt: '' }, user: { id: '1', email: '', displayName: '' } },
        null,
      ),
    token,
  )
  await shellOfChinese()
  const files = readdirSync(app.home, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  )
  const telling = files
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => {
      // The file may be missing: it was a temporary file and has been renamed to its final name meanwhile.
      const content = existsSync(file) ? readFileSync(file, 'latin1') : ''
      return content.includes(token) || content.includes(password)
    })
  expect(files.length).toBeGreaterThan(10)
  expect(telling).toEqual([])
})

const shellOfChinese = async () => (await app.restart()).getByRole('button', { name: '账号菜单' }).waitFor()
