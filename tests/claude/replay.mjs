// Replays a recording of the Claude Code CLI: replay.mjs FILE
import { readFileSync } from 'node:fs'

const rows = readFileSync(process.argv[2], 'utf8').trim().split('\n').map(JSON.parse)
process.stdin.resume()
for (const { stream, text, code } of rows) {
  if (stream === 'out') process.stdout.write(`${text}\n`)
  if (stream === 'err') process.stderr.write(text)
  if (stream === 'exit') process.exitCode = code
}
process.stdin.destroy()
