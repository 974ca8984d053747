// Runs one of the TypeScript tools beside this file: node tools/run.mjs start
// Only Node's own modules here: on a fresh machine nothing is installed yet.
import { installPackages } from './prepare.mjs'

installPackages()
const { register } = await import('tsx/esm/api')
register()
const [name, ...args] = process.argv.slice(2)
const { main } = await import(`./${name}.ts`)
try {
  await main(args)
} catch (error) {
  console.error(error)
  process.exitCode = 1
}
// A server or timer that a driving script has left open must not keep the process. All output comes first.
process.stdout.write('', () => process.exit())
