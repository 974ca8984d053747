// Runs one of the TypeScript tools beside this file: node tools/run.mjs start
// Only Node's own modules here: on a fresh machine nothing is installed yet.
import { installPackages } from './prepare.mjs'
import { installBrowser, installTestPrograms } from './system.mjs'

const [name, ...args] = process.argv.slice(2)
try {
  // First, since the packages take minutes.
  if (name === 'start') installBrowser()
  if (name === 'test') installTestPrograms()
  installPackages()
  const { register } = await import('tsx/esm/api')
  register()
  const { main } = await import(`./${name}.ts`)
  await main(args)
} catch (error) {
  // Who starts the application reads what to do about it; who works on it wants to see where it happened.
  console.error(name === 'start' && error instanceof Error ? error.message : error)
  process.exitCode = 1
}
// A server or timer that a driving script has left open must not keep the process. All output comes first.
process.stdout.write('', () => process.exit())
