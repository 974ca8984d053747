import { spawn } from 'node:child_process'
import { systemPrograms } from './system-programs.ts'

/** On a Mac, for what belongs into the user's own browser and has come to ours. "open" alone would bring it back. */
export function openInBrowser(
  program: string,
  url: string | undefined,
  failed: (error: Error) => void,
): void {
  const bundle = program.replace(/(\.app)\/Contents\/.*/, '$1')
  const child = spawn('open', ['-n', '-a', bundle, ...(url ? ['--args', url] : [])], { stdio: 'ignore' })
  child.on('error', failed)
}

/** Hands a web or mail address to the system's own program for it, never through a shell. */
export function openOutside(address: string, failed: (error: Error) => void): void {
  if (!URL.canParse(address)) return
  const url = new URL(address)
  if (!['http:', 'https:', 'mailto:'].includes(url.protocol)) return
  const [command, ...args] = systemPrograms.openAddress
  const child = spawn(command, [...args, url.href], { stdio: 'ignore', detached: true })
  child.on('error', failed)
  child.unref()
}
