import { once } from 'node:events'
import { constants, openSync } from 'node:fs'
import { connect, createServer } from 'node:net'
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
    const isWindows = process.platform === 'win32'
    const path = isWindows ? `\\\\.\\pipe\\${name}` : `\0${name}`
    // Wine lets a second one listen there.
    if (isWindows && (await isAnswered(path))) return false
    const server = createServer((connection) => connection.on('error', () => {}))
    await once(server.listen(path), 'listening')
    return true
  } catch (error) {
    if (/^(EADDRINUSE|EAGAIN)$/.test((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
}

const isAnswered = (path: string) =>
  new Promise<boolean>((done) => {
    const connection = connect(path, () => connection.destroy())
    connection.on('error', () => {}).on('close', (hasFailed) => done(!hasFailed))
  })
