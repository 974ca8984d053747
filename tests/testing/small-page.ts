// Opens a small test page with one part of the application's page, in a real browser.
import { join } from 'node:path'
import { type BrowserContextOptions, chromium } from 'playwright-core'
import { createServer } from 'vite'
import { findBrowser } from '../../app/desktop/src/host/find-browser.mjs'

/** `path` is the HTML file, relative to the page's sources. */
export async function openSmallPage(path: string, options?: BrowserContextOptions) {
  const server = await createServer({
    configFile: join(import.meta.dirname, '..', '..', 'app', 'desktop', 'vite.config.ts'),
    server: { port: 0, host: '127.0.0.1', hmr: false, watch: null },
    logLevel: 'error',
  })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  const page = await (await browser.newContext(options)).newPage()
  const problems: string[] = []
  page.on('pageerror', (error) => problems.push(error.message))
  return {
    page,
    /** Errors that the page's scripts have thrown. */
    problems,
    reload: () => page.goto(new URL(path, server.resolvedUrls!.local[0]).href),
    async close() {
      await browser.close()
      await server.close()
    },
  }
}
