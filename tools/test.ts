// Everything that must hold before a change lands: checks and build side by side, then all tests.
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
  const [checked] = await Promise.all([run('tools/check.mjs'), build()])
  const tested = await run(join('node_modules', 'vitest', 'vitest.mjs'), 'run', ...args)
  process.exitCode = checked && tested ? 0 : 1
}

async function run(...args: string[]): Promise<boolean> {
  const [code] = await once(spawn(process.execPath, args, { cwd: root, stdio: 'inherit' }), 'exit')
  return code === 0
}
