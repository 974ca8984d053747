// The service as a process of its own: main.ts DATA_FOLDER PAGE_ORIGIN. Its first line of output names its
// address, what follows is for the user. It ends with its standard input, and so with whoever started it.
import { mkdirSync } from 'node:fs'
import { folderId, startCloud } from './server.ts'

const [dataFolder, pageOrigin] = process.argv.slice(2)
if (!dataFolder || !pageOrigin) throw new Error('Name the data folder and the origin of the page.')

process.stdin.resume()
process.stdin.once('close', () => process.exit())
// A terminal tells everything that it has started to end. The application may still have to save something here.
if (!process.stdin.isTTY) for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})

const address = await findOrStart(dataFolder, pageOrigin)
console.log(JSON.stringify({ url: address }))

/** A data folder has ports of its own, so a second start finds the service that already runs on it. */
async function findOrStart(dataFolder: string, pageOrigin: string): Promise<string> {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  const id = folderId(dataFolder)
  const first = 20_000 + (Number.parseInt(id.slice(0, 8), 16) % 10_000)
  const ports = Array.from({ length: 5 }, (_, index) => first + index)
  const running = (await Promise.all(ports.map((port) => findService(port, id)))).find(Boolean)
  if (running) return running
  for (const port of ports) {
    try {
      return (await startCloud({ dataFolder, pageOrigin, port, sendMail: console.log })).url
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
      // Two starts at the same moment.
      const other = await findService(port, id)
      if (other) return other
    }
  }
  throw new Error(`The ports from ${first} on are all taken.`)
}

async function findService(port: number, id: string): Promise<string | undefined> {
  const url = `http://127.0.0.1:${port}/v1`
  try {
    const answer = await fetch(`${url}/data-folder`, { signal: AbortSignal.timeout(1000) })
    return ((await answer.json()) as { id?: string }).id === id ? url : undefined
  } catch {
    return undefined
  }
}
