import { findBrowser, missingBrowserMessage } from './find-browser.ts'
import { browserFlags, type FlagSettings } from './flags.ts'
import { type BrowserPipe, launchBrowser } from './pipe.ts'
import { prepareProfile } from './profile.ts'

/** The first thing that the application does, and the longest: so this imports no more than it needs. */
export function startBrowser(settings: FlagSettings): BrowserPipe {
  const command = findBrowser()
  if (!command) throw new Error(missingBrowserMessage)
  prepareProfile(settings.profileFolder)
  return launchBrowser(command, browserFlags(settings))
}
