/** The program behind the command `quillmere-remote-exec`. It runs in an agent's process tree, on its own, so it is
 * written to a file as it stands here. Output ends cut when a process exits with it unwritten: only the exit code
 * is set. */
export const remoteExecClientSource = String.raw`'use strict'
const { fstatSync } = require('node:fs')
const { connect } = require('node:net')

const GIVE_UP_MS = 605000
const usage =
  'Usage: quillmere-remote-exec [--cwd DIR] [--shell COMMAND | -- COMMAND ARGS... | COMMAND ARGS...]'

function readArguments(args) {
  let cwd = process.env.QUILLMERE_REMOTE_EXEC_CWD || ''
  if (args[0] === '--cwd') {
    if (!args[1]) throw new Error('--cwd requires a directory.')
    cwd = args[1]
    args = args.slice(2)
  }
  if (args.length === 0) throw new Error(usage)
  if (args[0] === '--shell') {
    if (args.length === 1) throw new Error('--shell requires a command.')
    return { cwd, mode: 'shell', command: args.slice(1).join(' '), args: [] }
  }
  const direct = args[0] === '--'
  if (direct) args = args.slice(1)
  if (args.length === 0) throw new Error('A command is required.')
  if (!direct && args.length === 1) return { cwd, mode: 'shell', command: args[0], args: [] }
  return { cwd, mode: 'direct', command: args[0], args: args.slice(1) }
}

// From the very beginning: a pipe that nobody closes would be read for ever.
let timer
const late = new Promise((_, reject) => {
  timer = setTimeout(() => reject(new Error('Quillmere remote exec bridge timed out.')), GIVE_UP_MS)
})

// Only what a shell has put there: other inputs may never end.
async function readInput() {
  const source = fstatSync(0)
  if (!source.isFIFO() && !source.isFile()) return
  const parts = []
  for await (const part of process.stdin) parts.push(part)
  return Buffer.concat(parts).toString('base64')
}

function ask(request) {
  const { QUILLMERE_REMOTE_EXEC_SOCKET: path, QUILLMERE_REMOTE_EXEC_TOKEN: token } = process.env
  if (!path || !token) throw new Error('Quillmere remote exec bridge is not configured.')
  return new Promise((resolve, reject) => {
    const socket = connect(path)
    const parts = []
    const finish = (error) => {
      socket.destroy()
      if (error) reject(error)
      else resolve(parts.join(''))
    }
    late.catch(finish)
    socket.setEncoding('utf8')
    socket.on('connect', () => {
      socket.write(JSON.stringify({ token, timeoutMs: 600000, ...request }) + '\n')
    })
    socket.on('data', (text) => {
      parts.push(text)
      if (text.includes('\n')) finish()
    })
    socket.on('error', (error) =>
      finish(new Error('Quillmere remote exec bridge failed: ' + error.message)),
    )
    socket.on('close', () => finish())
  })
}

function readAnswer(text) {
  if (!text.trim()) throw new Error('Quillmere remote exec bridge closed without a response.')
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('Quillmere remote exec bridge returned invalid response: ' + text)
  }
}

async function main() {
  const request = readArguments(process.argv.slice(2))
  const input = await Promise.race([readInput(), late])
  const { ok, stdout, stderr, error } = readAnswer(await ask({ ...request, input }))
  if (stdout) process.stdout.write(stdout)
  if (stderr) process.stderr.write(stderr)
  else if (!ok && error) process.stderr.write(error + '\n')
  process.exitCode = ok ? 0 : 1
}

main()
  .catch((error) => {
    process.stderr.write(error.message + '\n')
    process.exitCode = 1
    process.stdin.destroy()
  })
  .finally(() => clearTimeout(timer))
`
