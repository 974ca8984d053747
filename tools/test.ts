// Everything that must hold before a change lands: checks and measures side by side, then all tests.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { build } from './build.ts'
import { installPackages, root } from './prepare.mjs'
import { installTestPrograms } from './system.ts'

export async function main(args: string[]): Promise<void> {
  installTestPrograms()
  // Users bring their own Claude Code; the tests have one of their own.
  installPackages(join(root, 'tests', 'claude'))
  // Times are not judged here; the measures must only go on working.
  const measure = () => run('tools/run.mjs', 'bench', '--short')
  const ready = await Promise.all([run('tools/check.mjs'), build().then(measure)])
  const tested = await run(join('node_modules', 'vitest', 'vitest.mjs'), 'run', ...args)
  if (!ready.every(Boolean)) console.error('Checks or measures have failed: see above the tests.')
  process.exitCode = tested && ready.every(Boolean) ? 0 : 1
}

async function run(...args: string[]): Promise<boolean> {
  // Nothing here takes so long unless it waits for ever.
  const child = spawn(process.execPath, args, { cwd: root, stdio: 'inherit', timeout: 20 * 60_000 })
  const [code] = await once(child, 'exit')
  return code === 0
}
