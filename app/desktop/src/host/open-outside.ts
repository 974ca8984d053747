import { spawn } from 'node:child_process'
import { systemPrograms } from './system-programs.ts'

/** Opens the user's own browser on macOS, for links and clicks that the system has sent to the application's browser by
 * mistake. "open" without the options "-n -a" would send them here again. */
export function openInBrowser(
  program: string,
  url: string | undefined,
  failed: (error: Error) => void,
): void {
  const bundle = program.replace(/(\.app)\/Contents\/.*/, '$1')
  const child = spawn('open', ['-n', '-a', bundle, ...(url ? ['--args', url] : [])], { stdio: 'ignore' })
  child.on('error', failed)
}

/** Opens a web or mail address in the system's default program, never through a shell. */
export function openOutside(address: string, failed: (error: Error) => void): void {
  if (!URL.canParse(address)) return
  const url = new URL(address)
  if (!['http:', 'https:', 'mailto:'].includes(url.protocol)) return
  const [command, ...args] = systemPrograms.openAddress
  const child = spawn(command, [...args, url.href], { stdio: 'ignore', detached: true })
  child.on('error', failed)
  child.unref()
}
