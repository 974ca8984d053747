// The service as a process of its own: main.ts DATA_FOLDER PAGE_ORIGIN. Its first line of output names its
// address, what follows is for the user. It ends with its standard input, and so with whoever started it.
import { mkdirSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { folderId, startCloud } from './server.ts'

const takeOverMs = 300
const [dataFolder, pageOrigin] = process.argv.slice(2)
if (!dataFolder || !pageOrigin) throw new Error('Name the data folder and the origin of the page.')

process.stdin.resume()
process.stdin.once('close', () => process.exit())
// A terminal tells everything that it has started to end. The application may still have to save something here.
if (!process.stdin.isTTY) for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})

mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
const id = folderId(dataFolder)
const { port, url, ours } = await findOrStart()
console.log(JSON.stringify({ url }))
// A service that was found ends with the application that started it, and that one may be closing just now.
for (let serving = ours; !serving; ) {
  await pause(takeOverMs)
  serving = !(await findService(port)) && (await start(port)) !== undefined
}

/** A data folder has ports of its own, so a second start finds the service that already runs on it. */
async function findOrStart(): Promise<{ port: number; url: string; ours: boolean }> {
  const first = 20_000 + (Number.parseInt(id.slice(0, 8), 16) % 10_000)
  const ports = Array.from({ length: 5 }, (_, index) => first + index)
  const running = (await Promise.all(ports.map(findService))).find(Boolean)
  if (running) return running
  for (const port of ports) {
    const url = await start(port)
    if (url) return { port, url, ours: true }
    // Two starts at the same moment.
    const other = await findService(port)
    if (other) return other
  }
  throw new Error(`The ports from ${first} on are all taken.`)
}

/** Nothing when the port is taken. */
async function start(port: number): Promise<string | undefined> {
  try {
    return (
      await startCloud({ dataFolder: dataFolder!, pageOrigin: pageOrigin!, port, sendMail: console.log })
    ).url
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return undefined
  }
}

async function findService(port: number): Promise<{ port: number; url: string; ours: false } | undefined> {
  const url = `http://127.0.0.1:${port}/v1`
  try {
    const answer = await fetch(`${url}/data-folder`, { signal: AbortSignal.timeout(1000) })
    return ((await answer.json()) as { id?: string }).id === id ? { port, url, ours: false } : undefined
  } catch {
    return undefined
  }
}
