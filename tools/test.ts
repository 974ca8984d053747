// Runs the checks and all tests in parallel. All must pass before a change is merged.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { build } from './build.ts'
import { installPackages, root } from './prepare.mjs'

const silenceMinutes = 15

export async function main(args: string[]): Promise<void> {
  // Install Claude Code for the tests. The application itself uses the one that users have installed.
  await installPackages(join(root, 'tests', 'claude'))
  const [checked, tested] = await Promise.all([
    run('tools/check.mjs'),
    build().then(() => run(join('node_modules', 'vitest', 'vitest.mjs'), 'run', ...args)),
  ])
  if (!checked) console.error('Checks have failed: see above.')
  process.exitCode = checked && tested ? 0 : 1
}

/** Runs a script and returns true if it succeeds. The total time has no limit, because a machine may be slow. But a
 * script without output for `silenceMinutes` has hung and is ended. */
async function run(...args: string[]): Promise<boolean> {
  const env = { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: '1' }) }
  const child = spawn(process.execPath, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] })
  const timer = setTimeout(() => {
    console.error(`Ended, since it has said nothing for ${silenceMinutes} minutes: ${args.join(' ')}`)
    child.kill()
  }, silenceMinutes * 60_000)
  for (const stream of ['stdout', 'stderr'] as const)
    child[stream].on('data', (text: Buffer) => {
      process[stream].write(text)
      timer.refresh()
    })
  const [code] = await once(child, 'close')
  clearTimeout(timer)
  return code === 0
}
