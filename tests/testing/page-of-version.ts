import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import type { DesktopBridge } from '../../app/desktop/src/bridge/contract.ts'

declare const quillmere: DesktopBridge

/** The page of the application that runs the given version on a home folder, as soon as it is open. */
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
      // Not open yet, or just closing.
    }
    await pause(100)
  }
}
