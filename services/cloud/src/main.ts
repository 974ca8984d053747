// The service as a process of its own: main.ts DATA_FOLDER PAGE_ORIGIN. Its first line of output names its
// address and the file of the newest e-mail, what follows is for the user. It ends with its standard input, and so with
// whoever started it.
import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { lockFolder } from './folder-lock.ts'
import { proveIdentity } from './identity.ts'
import { addressOf, startCloud } from './server.ts'

const answerMs = 2000
const [dataFolder, pageOrigin] = process.argv.slice(2)
if (!dataFolder || !pageOrigin) throw new Error('Name the data folder and the origin of the page.')

process.stdin.resume()
process.stdin.once('close', () => process.exit())
// A terminal tells everything that it has started to end. The application may still have to save something here.
if (!process.stdin.isTTY) for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})

mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
/** The newest e-mail, for whoever has no terminal to read it in. */
const mail = join(dataFolder, 'mail.txt')
const name = createHash('sha256').update(realpathSync(dataFolder)).digest()
const first = 20_000 + (name.readUInt32BE() % 10_000)
/** A data folder has ports of its own, so a second start finds the service that already runs on it. */
let ports = Array.from({ length: 5 }, (_, index) => first + index)

const isSlow = setTimeout(
  () => console.error('Another start has the local cloud service, which does not answer. Waiting for it …'),
  5000,
)
for (;;) {
  const running = (await Promise.all(ports.map(findService))).find((service) => service !== undefined)
  if (running) {
    tell(running.port)
    // It ends with the application that started it. Then this one goes on in its place.
    await running.end
  } else if (await lockFolder(dataFolder, `quillmere-cloud-${name.toString('hex')}`)) {
    await serve()
    break
  } else await sleep(200)
}

/** Tells the application where the service is, once: from then on it stays there. */
function tell(port: number): void {
  clearTimeout(isSlow)
  if (ports.length > 1) console.log(JSON.stringify({ url: addressOf(port), mail }))
  ports = [port]
}

async function serve(): Promise<void> {
  for (const port of ports) if (await start(port)) return tell(port)
  // Whoever listens there would get the user's key with the next call.
  throw new Error(`Other programs have taken the place of the local cloud service: port ${ports.join(', ')}.`)
}

/** False when the port is taken. */
async function start(port: number): Promise<boolean> {
  try {
    await startCloud({ dataFolder: dataFolder!, pageOrigin: pageOrigin!, port, sendMail })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return false
  }
}

function sendMail(text: string): void {
  console.log(text)
  writeFileSync(mail, `${text}\n`, { mode: 0o600 })
}

/** The service of this data folder, if it is the one that listens there. */
async function findService(port: number): Promise<{ port: number; end: Promise<unknown> } | undefined> {
  // It lasts as long as the program at its other end. So it comes first: the answer is then of that program.
  const connection = connect(port, '127.0.0.1').on('error', () => {})
  const end = new Promise((ended) => connection.once('close', ended))
  const question = randomBytes(16).toString('hex')
  try {
    const signal = AbortSignal.timeout(answerMs)
    const answer = await fetch(`${addressOf(port)}/data-folder?question=${question}`, { signal })
    const { proof } = (await answer.json()) as { proof?: string }
    if (proof === proveIdentity(dataFolder!, port, question)) return { port, end }
  } catch {
    // Nobody is there, or somebody else.
  }
  connection.destroy()
  return undefined
}
