import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { findBrowser, missingBrowserMessage } from './find-browser.mjs'
import { browserFlags, type FlagSettings } from './flags.ts'
import { openWindow } from './home-lock.mjs'
import { type BrowserPipe, launchBrowser } from './pipe.ts'
import { prepareProfile } from './profile.ts'

export interface RunningBrowser extends BrowserPipe {
  /** Opens the window again after it was closed, as on macOS. */
  openWindow(): Promise<void>
}

/** The first thing that the application does, and the longest: so this imports no more than it needs. */
export async function startBrowser(settings: FlagSettings): Promise<RunningBrowser> {
  const command = findBrowser()
  if (!command) throw new Error(missingBrowserMessage())
  const knowsWindow = prepareProfile(settings.profileFolder)
  // The browser opens its window before anybody can answer for the page. It waits at this port, which never answers:
  // a page that it shows meanwhile, or an error, would cost the page a process and a navigation more. An error that
  // comes while the window gets its scripts would even leave it empty, so the port stays until the page is there.
  const waitingRoom = createServer().listen(0, '127.0.0.1')
  await once(waitingRoom, 'listening')
  const { port } = waitingRoom.address() as AddressInfo
  const browser = launchBrowser(command, browserFlags(settings, port, knowsWindow))
  browser.on('Page.loadEventFired', () => waitingRoom.close())
  browser.exited.finally(() => waitingRoom.close()).catch(() => {})
  // A page that crashes before it is there often never comes, and nobody could tell why the window is empty.
  browser.on('Inspector.targetCrashed', () => waitingRoom.listening && browser.kill())
  return { ...browser, openWindow: () => openWindow(settings.profileFolder) }
}
