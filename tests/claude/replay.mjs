// Plays a recording of the Claude Code CLI: replay.mjs FILE. Where the recorded program was ended, this one waits for
// the same.
import { readFileSync } from 'node:fs'

const rows = readFileSync(process.argv[2], 'utf8').trim().split('\n').map(JSON.parse)
process.stdin.resume()
for (const { stream, text, code } of rows) {
  if (stream === 'out') process.stdout.write(`${text}\n`)
  if (stream === 'err') process.stderr.write(text)
  if (stream === 'kill') await new Promise((end) => process.once('SIGTERM', end))
  if (stream === 'exit') process.exitCode = code ?? 143
}
process.stdin.destroy()
