import { spawn } from 'node:child_process'
import { systemPrograms } from './system-programs.ts'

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
