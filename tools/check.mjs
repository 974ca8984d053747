// Runs the formatter, the linter, the type checks and the checks in `layers.mjs` and `exports.mjs` in parallel. Prints
// only errors.
import { spawn } from 'node:child_process'
import { installPackages, root } from './prepare.mjs'

await installPackages()

const projects = [
  'packages/domain/tsconfig.json',
  'services/cloud/tsconfig.json',
  'app/desktop/tsconfig.main.json',
  'app/desktop/tsconfig.page.json',
  'tsconfig.json',
]
const steps = {
  lint: ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '.'],
  layers: ['tools/layers.mjs'],
  exports: ['tools/exports.mjs'],
  ...Object.fromEntries(
    projects.map((project) => [`types ${project}`, ['node_modules/typescript/bin/tsc', '-p', project]]),
  ),
}

/** Error messages that have been printed. An error in shared code is reported by each project that uses the code, but
 * should be printed once. */
const told = new Set()
const untold = (output) =>
  output
    .split(/\n(?! )/)
    .filter((message) => !told.has(message) && told.add(message))
    .join('\n')

const run = ([name, args]) =>
  new Promise((done) => {
    const child = spawn(process.execPath, args, { cwd: root })
    let output = ''
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', (text) => {
        output += text
      })
    child.on('error', (error) => {
      output += error.message
    })
    child.on('close', (code) => {
      console.log(code === 0 ? `ok      ${name}` : `FAILED  ${name}\n${untold(output)}`)
      done(code === 0)
    })
  })

const results = await Promise.all(Object.entries(steps).map(run))
process.exitCode = results.every(Boolean) ? 0 : 1
