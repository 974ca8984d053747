import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'

declare const quillmere: DesktopBridge

/** Waits until the given version of the application runs with this data folder. Returns its page. */
export async function pageOfVersion(quillmereHome: string, version: string): Promise<Page> {
  for (;;) {
    try {
      const portFile = join(quillmereHome, 'session-data', 'DevToolsActivePort')
      const [port] = readFileSync(portFile, 'utf8').split('\n')
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
      const page = browser.contexts()[0]!.pages()[0]!
      if ((await page.evaluate(() => quillmere.version)) === version) return page
      await browser.close()
    } catch {
      // Try again: the application is not open yet, or it is just closing.
    }
    await pause(100)
  }
}
