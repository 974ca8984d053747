// The service as a process of its own: main.ts DATA_FOLDER PAGE_ORIGIN. Its first line of output names its
// address and the file of the newest e-mail, what follows is for the user. It ends with its standard input, and so with
// whoever started it.
import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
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
const { port, url, ours } = await findOrStart()
console.log(JSON.stringify({ url, mail }))
// A service that was found ends with the application that started it, and that one may be closing just now.
let found = true
for (let serving = ours; !serving; serving = (await start(port)) !== undefined) {
  // It lasts as long as the program at its other end. So it comes first: the answer is then of that program.
  const connection = connect(port, '127.0.0.1').on('error', () => {})
  const end = new Promise((ended) => connection.once('close', ended))
  const foundBefore = found
  found = await isOurService(port)
  if (found) await end
  // Neither ours nor free: whoever listens there would get the user's key with the next call.
  else if (!foundBefore)
    throw new Error(`Another program has taken the place of the local cloud service at port ${port}.`)
}

/** A data folder has ports of its own, so a second start finds the service that already runs on it. */
async function findOrStart(): Promise<{ port: number; url: string; ours: boolean }> {
  const name = createHash('sha256').update(realpathSync(dataFolder!)).digest()
  const first = 20_000 + (name.readUInt32BE() % 10_000)
  const ports = Array.from({ length: 5 }, (_, index) => first + index)
  const answers = await Promise.all(ports.map(isOurService))
  const running = ports[answers.indexOf(true)]
  if (running) return { port: running, url: addressOf(running), ours: false }
  for (const port of ports) {
    const url = await start(port)
    if (url) return { port, url, ours: true }
    // Two starts at the same moment.
    if (await isOurService(port)) return { port, url: addressOf(port), ours: false }
  }
  throw new Error(`The ports from ${first} on are all taken.`)
}

/** Nothing when the port is taken. */
async function start(port: number): Promise<string | undefined> {
  try {
    return (await startCloud({ dataFolder: dataFolder!, pageOrigin: pageOrigin!, port, sendMail })).url
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    return undefined
  }
}

function sendMail(text: string): void {
  console.log(text)
  writeFileSync(mail, `${text}\n`, { mode: 0o600 })
}

async function isOurService(port: number): Promise<boolean> {
  const question = randomBytes(16).toString('hex')
  try {
    const signal = AbortSignal.timeout(answerMs)
    const answer = await fetch(`${addressOf(port)}/data-folder?question=${question}`, { signal })
    const { proof } = (await answer.json()) as { proof?: string }
    return proof === proveIdentity(dataFolder!, port, question)
  } catch {
    return false
  }
}
