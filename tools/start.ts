// Builds what is stale and opens the application.
import { join } from 'node:path'
import { build, cloudScript, distFolder } from './build.ts'
import { launch } from './launch.ts'
import { installBrowser } from './system.ts'

export async function main(): Promise<void> {
  installBrowser()
  await build()
  const program = { node: process.execPath, mainScript: join(distFolder, 'main', 'start.js') }
  process.exitCode = await launch(() => program, cloudScript)
}
