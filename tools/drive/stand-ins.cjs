// On Windows no script on the search path can take the place of the system's own programs. So the main process loads this
// file first, and what would show a file dialog or open an address runs it as a program.
const childProcess = require('node:child_process')
const { appendFileSync, readdirSync, readFileSync, renameSync } = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const { join } = require('node:path')

const { DRIVE_ANSWERS: answers, DRIVE_ADDRESSES: addresses, DLG_KIND: dialog } = process.env

/** Each answer is a file with a path, or an empty one for a dialog that the user cancels. */
function answerDialog() {
  const name = readdirSync(answers).find((name) => name.startsWith('answer-'))
  if (!name) return setTimeout(answerDialog, 50)
  const taken = join(answers, `taken-${process.pid}`)
  renameSync(join(answers, name), taken)
  process.stdout.write(readFileSync(taken))
}

if (require.main === module) {
  if (dialog) answerDialog()
  else appendFileSync(addresses, `${process.argv.at(-1)}\n`)
} else {
  for (const name of ['spawn', 'execFile']) {
    const start = childProcess[name]
    childProcess[name] = (command, args, ...more) =>
      /\\(rundll32|powershell)\.exe$/.test(command)
        ? start(process.execPath, [__filename, ...args], ...more)
        : start(command, args, ...more)
  }
  syncBuiltinESMExports()
}
