import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** `app.json` of the application folder, written by the build. */
export interface AppInfo {
  version: string
  /** Abbreviated commit of the source. */
  gitCommit: string
  /** True for a packaged application, as `npm run package` writes it. */
  packaged: boolean
  /** Public key that verifies the update feed. Set only if the build settings contain none. */
  feedPublicKey?: string
}

/** Returns the application folder, which contains `main/`, `page/` and `resources/`. While the application runs from
 * its sources, that is `dist/`. */
export function appFolder(): string {
  const above = dirname(import.meta.dirname)
  return existsSync(join(above, 'app.json')) ? above : join(above, '..', '..', 'dist')
}

let info: AppInfo | undefined

export function appInfo(): AppInfo {
  info ??= read()
  return info
}

function read(): AppInfo {
  try {
    return JSON.parse(readFileSync(join(appFolder(), 'app.json'), 'utf8'))
  } catch {
    return { version: '0.0.0', gitCommit: '00000000', packaged: false }
  }
}
