// Wiki pages as agents write them, in the real window. Each must look as in a plain browser. To test another page, add
// it to the folder `wiki-pages`.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '../app/desktop/src/bridge/contract.ts'
import { findBrowser } from '../app/desktop/src/host/find-browser.mjs'
import {
  clone,
  commitAll,
  createOrigin,
  git,
} from '../app/desktop/src/main/workspace/testing/repositories.ts'
import { caller } from '../services/cloud/src/testing/people.ts'
import { build } from '../tools/build.ts'
import { type Driven, openApplication } from '../tools/drive.ts'

declare const quillmere: DesktopBridge

const folder = join(import.meta.dirname, 'wiki-pages')
const names = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.includes('.'))
const inWiki = (files: Record<string, string>) =>
  Object.fromEntries(
    Object.entries(files).map(([name, text]) => [`.quillmere/wiki/${name.replaceAll('\\', '/')}`, text]),
  )

let app: Driven
let origin: string

beforeAll(async () => {
  await build()
  origin = createOrigin(
    inWiki(Object.fromEntries(names.map((name) => [name, readFileSync(join(folder, name), 'utf8')]))),
  )
  app = await openApplication()
  const account = app.cloud.account({ email: 'ann@example.com', password: 'password-1', displayName: 'Ann' })
  await caller(app.cloud.url, account.session.token)('POST /projects', {
    name: 'Atlas',
    repositoryUrl: origin,
    memberEmails: [],
  })
  await app.page.evaluate((session) => quillmere.session.save(session, null), account)
  await app.page.reload()
  await app.page.getByRole('button', { name: 'WIKI', exact: true }).click()
})
afterAll(() => app?.close())

const row = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
const inFrame = () => app.page.frameLocator('.wiki-frame')
const scrolled = () =>
  inFrame()
    .locator('html')
    .evaluate((root) => root.scrollTop)

/** Opens a wiki page and waits until it is shown. */
async function open(name: string): Promise<Frame> {
  await row(name).click()
  await inFrame().locator('h1, nav').first().waitFor()
  const frame = await (await app.page.locator('.wiki-frame').elementHandle())!.contentFrame()
  return frame!
}

/** Returns the position, size, colours and font size of each element, to compare two renderings of a page. */
const look = (frame: Pick<Frame, 'evaluate'>) =>
  frame.evaluate(() =>
    [...document.querySelectorAll('html, body, body *:not(script)')].map((element) => {
      const { x, y, width, height } = element.getBoundingClientRect()
      const { color, backgroundColor, fontSize } = getComputedStyle(element)
      return [element.localName, x, y, width, height, color, backgroundColor, fontSize].join(' ')
    }),
  )

test('a page looks as in the plain browser', async () => {
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox'],
    ignoreDefaultArgs: ['--hide-scrollbars'],
  })
  try {
    const page = await browser.newPage()
    for (const name of names.filter((name) => /^[^/\\]+\.html$/.test(name))) {
      const frame = await open(name)
      const size = await frame.evaluate(() => ({ width: innerWidth, height: innerHeight }))
      await page.setViewportSize(size)
      await page.goto(pathToFileURL(join(folder, name)).href)
      const plain = await look(page)
      await expect.poll(() => look(frame)).toEqual(plain)
    }
  } finally {
    await browser.close()
  }
})

test('links, tabs and forms that a page handles itself do what it says, and all others lead on', async () => {
  const frame = await open('tabs.html')
  for (const name of ['First', 'Second', 'Third']) {
    await frame.getByRole('link', { name }).click()
    await frame.getByText(`${name} tab`).waitFor()
    expect(await frame.locator('nav').evaluate((nav) => nav.getBoundingClientRect().y)).toBeLessThan(720)
  }
  await frame.getByRole('link', { name: 'Chosen' }).click()
  await frame.getByText('Chosen part').waitFor()
  expect(await frame.title()).toBe('#chosen')
  await frame.getByPlaceholder('Search').fill('words')
  await frame.getByPlaceholder('Search').press('Enter')
  await expect.poll(() => frame.locator('output').innerText()).toBe('words')

  // Use an artificial click: following a link removes the frame that was clicked, and the browser may then never report
  // that a real click has ended.
  await (await open('drawing.html')).getByText('Report').dispatchEvent('click')
  await inFrame().getByRole('heading', { name: 'Report' }).waitFor()
  await (await open('drawing.html')).getByText('Architecture').dispatchEvent('click', { ctrlKey: true })
  await inFrame().getByRole('link', { name: 'Costs' }).dispatchEvent('click')
  await expect.poll(scrolled).toBeGreaterThan(1000)
  expect(app.page.context().pages().length).toBe(1)
})

test('a page keeps its settings for as long as it is open, and takes no keys from others', async () => {
  const frame = await open('theme.html')
  await frame.getByRole('button').click()
  expect(await frame.locator('output').innerText()).toBe('#light theme=light 1 ')
  await frame.evaluate(() => setInterval(() => document.querySelector('input')!.focus(), 10))
  await app.page.getByRole('textbox', { name: 'Ask about this project Wiki' }).click()
  await app.page.keyboard.type('What the user types', { delay: 20 })
  expect(await app.page.getByRole('textbox', { name: 'Ask about this project Wiki' }).inputValue()).toBe(
    'What the user types',
  )
  expect(await frame.getByPlaceholder('Filter').inputValue()).toBe('')
  await frame.getByRole('heading').click()
  await expect.poll(() => frame.evaluate(() => document.activeElement?.id)).toBe('filter')
  await app.page.keyboard.type('mine')
  expect(await frame.getByPlaceholder('Filter').inputValue()).toBe('mine')
})

test('a reader finds the way back, and the page keys go on', async () => {
  const deadEnd = app.page.locator('.wiki-dead-end')
  const back = () => app.page.getByRole('button', { name: 'Back' }).click()
  const frame = await open('links.html')
  for (const [name, text] of [
    ['Moved', 'old.html is not in the wiki of origin/main'],
    ['Web', 'Copy this address to open it in your browser: https://example.com/?read=secret'],
  ] as const) {
    await frame.getByRole('link', { name }).click()
    await expect.poll(() => deadEnd.innerText()).toBe(text)
  }
  const focused = () => app.page.evaluate(() => document.activeElement?.className)
  await deadEnd.getByRole('button', { name: 'Close' }).click()
  expect(await focused()).toBe('wiki-frame')
  await frame.getByRole('link', { name: 'Folder' }).click()
  await inFrame().getByRole('heading', { name: 'Index of the folder' }).waitFor()
  // The colour comes from a stylesheet in the same folder.
  const color = () =>
    inFrame()
      .locator('h1')
      .evaluate((node) => getComputedStyle(node).color)
  expect(await color()).toBe('rgb(1, 2, 3)')
  await back()
  await inFrame().getByRole('heading', { name: 'Links' }).waitFor()
  await app.page.keyboard.press('PageDown')
  await expect.poll(scrolled).toBeGreaterThan(300)
  await inFrame().getByRole('link', { name: 'Image' }).dispatchEvent('click')
  const image = app.page.getByRole('img', { name: 'image.svg' })
  await expect.poll(() => image.evaluate((node: HTMLImageElement) => node.naturalWidth)).toBe(300)
  await back()
  await expect.poll(scrolled).toBeGreaterThan(300)

  // The images above the heading get their heights only when they have loaded. The view must still end up at the
  // heading.
  await inFrame().getByRole('link', { name: 'Last part' }).dispatchEvent('click')
  const part = app.page.getByRole('heading', { name: 'Last part' })
  await expect.poll(() => app.page.locator('.wiki-markdown img').count()).toBe(5)
  await expect.poll(async () => (await part.boundingBox())!.y).toBeLessThan(60)
  await app.page.keyboard.press('Home')
  await expect.poll(async () => (await part.boundingBox())!.y).toBeGreaterThan(900)
  expect(app.openedOutside()).toEqual([])

  // The button disappears when there is no page left to go back to.
  while (await app.page.getByRole('button', { name: 'Back' }).count()) await back()
  await expect.poll(focused).toContain('wiki-markdown')
})

test('a refresh draws only what has changed, and leaves its reader there', async () => {
  const other = clone(origin)
  const push = async (files: Record<string, string>) => {
    commitAll(other, 'News', inWiki(files))
    git(other, 'push', '-q', 'origin', 'main')
    await app.page.getByRole('button', { name: 'Refresh' }).click()
    await row(Object.keys(files).at(-1)!).waitFor()
  }
  const frame = await open('report.html')
  await frame.evaluate(() => scrollTo(0, 1200))
  await push({ 'assets/other.svg': '<svg/>', 'a.md': 'a' })
  expect([frame.isDetached(), await scrolled()]).toEqual([false, 1200])
  await push({
    'assets/logo.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
    'b.md': 'b',
  })
  await expect.poll(() => frame.isDetached()).toBe(true)
  await expect.poll(scrolled).toBe(1200)

  await row('guide.md').click()
  const text = app.page.locator('.wiki-markdown')
  await app.page.getByRole('link', { name: 'Set up, then go' }).click()
  const top = () => text.evaluate((element) => element.scrollTop)
  await expect.poll(top).toBeGreaterThan(300)
  const before = await top()
  const image = app.page.getByRole('img', { name: 'Logo' })
  const width = () => image.evaluate((node: HTMLImageElement) => node.naturalWidth)
  await expect.poll(width).toBe(9)
  await push({
    'assets/logo.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="9"/>',
    'c.md': 'c',
  })
  await expect.poll(width).toBe(8)
  expect(await top()).toBe(before)
  await app.page.getByRole('link', { name: 'Costs of the report' }).click()
  await expect.poll(scrolled).toBeGreaterThan(1500)
})
