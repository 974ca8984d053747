import { once } from 'node:events'
import { constants, openSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'

/** Takes the data folder for this process, whose end gives it back: no file tells of a lock that nobody holds any more.
 * `name` is the folder's own on this machine. */
export async function lockFolder(folder: string, name: string): Promise<boolean> {
  try {
    if (process.platform === 'darwin') {
      // The system's O_EXLOCK, which Node does not name.
      openSync(
        join(folder, 'lock'),
        constants.O_CREAT | constants.O_RDWR | constants.O_NONBLOCK | 0x20,
        0o600,
      )
      return true
    }
    const server = createServer().listen(process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`)
    await once(server, 'listening')
    return true
  } catch (error) {
    if (/^(EADDRINUSE|EAGAIN)$/.test((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}
