// The page in a plain browser, without the desktop application around it.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Cloud, startCloud } from '@quillmere/cloud/server'
import { type Browser, chromium, type JSHandle, type Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../app/desktop/src/host/find-browser.mjs'

const folder = mkdtempSync(join(tmpdir(), 'quillmere-page-'))
let server: ViteDevServer
let cloud: Cloud
let browser: Browser
let page: Page
const problems: string[] = []

beforeAll(async () => {
  server = await createServer({
    configFile: join(import.meta.dirname, '..', 'app', 'desktop', 'vite.config.ts'),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null },
    logLevel: 'error',
  })
  await server.listen()
  const address = new URL(server.resolvedUrls!.local[0]!)
  cloud = await startCloud({ dataFolder: folder, pageOrigin: address.origin })
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  page = await browser.newPage()
  page.on('pageerror', (error) => problems.push(error.message))
  await page.route('https://stage-api.quillmere.localhost/v1/**', async (route) => {
    const { pathname, search } = new URL(route.request().url())
    const response = await route.fetch({ url: cloud.url + pathname.replace('/v1', '') + search })
    await route.fulfill({ response })
  })
  await page.goto(address.href)
})
afterAll(async () => {
  expect(problems).toEqual([])
  await browser?.close()
  await server?.close()
  await cloud?.close()
  rmSync(folder, { recursive: true })
})

test('the page signs in against the service and is signed out by a reload', async () => {
  cloud.account({ email: 'ada@example.com', password: 'secret-password', displayName: 'Ada' })
  await page.getByText('Stage').waitFor()
  await page.getByLabel('Email').fill('ada@example.com')
  await page.getByLabel('Password').fill('secret-password')
  await page.getByRole('button', { name: 'Sign in' }).click()
  await page.getByRole('button', { name: 'Account menu' }).click()
  await page.getByRole('menuitem', { name: 'About' }).click()
  expect(await page.getByRole('dialog').innerText()).toMatch(
    /Version\s+Unknown\s+Codex Runtime\s+Loading\.\.\./,
  )
  await page.reload()
  await page.getByRole('button', { name: 'Sign in' }).waitFor()
})

/** Returns a module of the page: the same instance that the page uses. The import is written as a string, because the
 * test runner would change other code. */
const pageModule = <Module>(path: string) =>
  page.evaluateHandle(`import('${path}')`) as Promise<JSHandle<Module>>

test('a change of the language reaches every text at once', async () => {
  const text = await pageModule<typeof import('../app/desktop/src/renderer/text/t.ts')>('/text/t.ts')
  const words = async () => (await page.locator('main').innerText()).replace('Stage', '')
  await text.evaluate((text) => text.setLanguage('zh-CN'))
  expect(await words()).toContain('重置密码')
  expect(await words()).not.toMatch(/[a-z]/i)
  await text.evaluate((text) => text.setLanguage('en-US'))
  expect(await words()).toContain('Reset password')
})

test('cards glide to their new places, unless the list scrolls or grows by a page', async () => {
  const motion =
    await pageModule<typeof import('../app/desktop/src/renderer/ui/list-motion.ts')>('/ui/list-motion.ts')
  const moved = await motion.evaluate(async ({ bindListMotion }) => {
    const frames = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
    }
    const list = document.createElement('div')
    const card = (id: string) => {
      const element = document.createElement('p')
      element.dataset.motionId = id
      element.textContent = id
      return element
    }
    document.body.append(list)
    list.append(card('a'), card('b'))
    const stop = bindListMotion(list)
    const animated = async (change: () => void) => {
      await frames()
      for (const animation of document.getAnimations()) animation.finish()
      change()
      await frames()
      return [...list.children].filter((item) => item.getAnimations().length).map((item) => item.textContent)
    }
    const results = [
      await animated(() => list.prepend(list.lastChild!)),
      await animated(() => list.append(card('c'))),
      await animated(() => {
        list.className = 'is-appending'
        list.prepend(card('d'))
      }),
      await animated(() => {
        list.className = ''
        list.append(list.firstChild!)
      }),
    ]
    stop()
    list.remove()
    return results
  })
  expect(moved).toEqual([['b', 'a'], ['c'], [], ['b', 'a', 'c', 'd']])
})
