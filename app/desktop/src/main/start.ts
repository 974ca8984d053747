// Starts the browser and then, while it starts, reads the rest of the application.
import { startBrowser } from '../host/start-browser.ts'
import { apiOrigin, isLocalBuild } from './shell/api-config.ts'
import { ensureQuillmereBasePaths, quillmereSessionDataPath } from './shell/home.ts'
import { logMainEvent } from './shell/log.ts'

async function start(): Promise<void> {
  ensureQuillmereBasePaths()
  const browser = await startBrowser({
    profileFolder: quillmereSessionDataPath(),
    debugPort: isLocalBuild() ? process.env.QUILLMERE_DEBUG_PORT : undefined,
    apiOrigin: apiOrigin(),
  })
  const { run } = await import('./application.ts')
  await run(browser)
}

start()
  .catch((error) => {
    logMainEvent('error', 'app', 'start_failed', { error })
    console.error(error instanceof Error ? error.message : error)
    process.exitCode = 1
  })
  // Timers and connections of ended work must not keep the process.
  .finally(() => process.exit())
