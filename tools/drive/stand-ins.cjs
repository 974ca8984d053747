// Replaces the file dialog and the program that opens addresses on Windows, where a script in the search path cannot
// replace a system program. The main process loads this file at its start. From then on, it runs this file whenever it
// would start one of those programs.
const childProcess = require('node:child_process')
const { appendFileSync, readdirSync, readFileSync, renameSync } = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const { join } = require('node:path')

const { DRIVE_ANSWERS: answers, DRIVE_ADDRESSES: addresses, DLG_KIND: dialog } = process.env

/** Prints the path that a test has chosen for a file dialog. The path is in a file of the folder `answers`. An empty
 * file cancels the dialog. */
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
