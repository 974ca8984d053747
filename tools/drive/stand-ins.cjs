// Replaces the file dialog and the program that opens addresses on Windows, where a script on the search path cannot
// replace a system program. The main process loads this file first. It then runs this file as a program instead of
// those programs.
const childProcess = require('node:child_process')
const { appendFileSync, readdirSync, readFileSync, renameSync } = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const { join } = require('node:path')

const { DRIVE_ANSWERS: answers, DRIVE_ADDRESSES: addresses, DLG_KIND: dialog } = process.env

/** Prints the path for a file dialog. Each answer is a file that contains a path, or an empty file to cancel the
 * dialog. */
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
