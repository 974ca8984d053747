import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** `app.json` of the application folder, written by the build. */
export interface AppInfo {
  version: string
  /** Abbreviated commit of the source. */
  gitCommit: string
  /** True in the folder that `npm run package` writes. */
  packaged: boolean
  /** Public key of the update feed. Set only if the build settings contain none. */
  feedPublicKey?: string
}

/** Returns the folder with `main/`, `page/` and `resources/`, both for the built application and for its sources. */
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
