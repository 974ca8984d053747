// The order in which the application starts and ends.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { createBrowserHost } from '../host/browser-host.ts'
import { getApiRuntimeConfig, isLocalBuild } from './shell/api-config.ts'
import { appFolder, appInfo } from './shell/app-info.ts'
import { ensureQuillmereBasePaths, quillmereEnvironment, quillmereSessionDataPath } from './shell/home.ts'
import { flushMainPerfCounters, logMainEvent } from './shell/log.ts'
import { endAllWork } from './shell/quit.ts'
import { removeUnfinished } from './shell/write-file.ts'

const { version, gitCommit } = appInfo()
const { baseUrl } = getApiRuntimeConfig()

// Else a promise that somebody forgot would end the window, and every running agent with it.
process.on('unhandledRejection', (error) => logMainEvent('error', 'app', 'unhandled_rejection', { error }))

const host = createBrowserHost({
  folder: join(appFolder(), 'page'),
  scriptsFolder: join(appFolder(), 'main'),
  profileFolder: quillmereSessionDataPath(),
  icon: resolveAppIconPath(),
  apiOrigin: URL.canParse(baseUrl) ? new URL(baseUrl).origin : undefined,
  info: { platform: process.platform, version, appInfo: { version, gitCommit } },
  debugPort: isLocalBuild() ? process.env.QUILLMERE_DEBUG_PORT : undefined,
  log: logMainEvent,
})

try {
  ensureQuillmereBasePaths()
  // The browser takes longer to start than the rest of the application to be read.
  const handlers = import('./handlers.ts').then(({ createHandlers }) => createHandlers(host))
  const [opened] = await Promise.all([host.open(handlers), handlers])
  if (opened === 'here') {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => host.quit())
    console.log('Quillmere is open.')
    // Else the room for short-lived objects grows with the work, and the process keeps it.
    setFlagsFromString('--semi-space-growth-factor=1')
    void removeUnfinished()
    await host.closed
    await endAllWork()
    flushMainPerfCounters('app_quit')
  }
} catch (error) {
  logMainEvent('error', 'app', 'start_failed', { error })
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
// Timers and connections of ended work must not keep the process.
process.exit()

function resolveAppIconPath(): string | undefined {
  const names = quillmereEnvironment() === 'stage' ? ['icon-stage.png', 'icon.png'] : ['icon.png']
  return names.map((name) => join(appFolder(), 'resources', name)).find(existsSync)
}
