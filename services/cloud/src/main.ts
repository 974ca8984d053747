// The service as a process of its own: main.ts DATA_FOLDER PAGE_ORIGIN. Its first line of output names its
// address and the file of the newest e-mail, what follows is for the user. It ends with its standard input, and so with
// whoever started it.
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { lockFolder } from './folder-lock.ts'
import { addressOf, startCloud } from './server.ts'

const [dataFolder, pageOrigin] = process.argv.slice(2)
if (!dataFolder || !pageOrigin) throw new Error('Name the data folder and the origin of the page.')

process.stdin.resume()
process.stdin.once('close', () => process.exit())
// A terminal tells everything that it has started to end. The application may still have to save something here.
if (!process.stdin.isTTY) for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})

mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
/** The newest e-mail, for whoever has no terminal to read it in. */
const mail = join(dataFolder, 'mail.txt')
/** Where the service of this folder listens, for a second start. Nobody else can write there. */
const portFile = join(dataFolder, 'port')
/** Where the application looks for the service: from then on it stays there. */
let told = 0

const isSlow = setTimeout(
  () => console.error('Another start has the local cloud service, which does not answer. Waiting for it …'),
  5000,
)
const name = createHash('sha256').update(realpathSync(dataFolder)).digest('hex')
// It ends with the application that started it. Then this one goes on in its place.
while (!(await lockFolder(dataFolder, `quillmere-cloud-${name}`))) {
  const port = readPort()
  if (!told && port && (await answers(port))) tell(port)
  await sleep(50)
}
// The same at each start, and none that systems give to whoever asks for any.
const usual = 20_000 + (Number.parseInt(name.slice(0, 8), 16) % 10_000)
const ports = told ? [told] : [usual, 0]
rmSync(portFile, { force: true })
const port = await serve()
writeFileSync(portFile, `${port}`)
tell(port)

function readPort(): number {
  try {
    return Number(readFileSync(portFile, 'utf8'))
  } catch {
    return 0
  }
}

function answers(port: number): Promise<boolean> {
  return fetch(addressOf(port)).then(
    () => true,
    () => false,
  )
}

function tell(port: number): void {
  clearTimeout(isSlow)
  if (!told) console.log(JSON.stringify({ url: addressOf(port), mail }))
  told = port
}

/** Answers the first port that is free; 0 stands for any. */
async function serve(): Promise<number> {
  for (const port of ports)
    try {
      const { url } = await startCloud({ dataFolder: dataFolder!, pageOrigin: pageOrigin!, port, sendMail })
      return Number(new URL(url).port)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
  // Whoever listens there would get the user's key with the next call.
  throw new Error(`Another program has taken the place of the local cloud service: port ${told}.`)
}

function sendMail(text: string): void {
  console.log(text)
  writeFileSync(mail, `${text}\n`, { mode: 0o600 })
}
