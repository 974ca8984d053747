// Everything that must hold before a change lands: checks and measures side by side, then all tests.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { build } from './build.ts'
import { installPackages, root } from './prepare.mjs'
import { installTestPrograms } from './system.ts'

export async function main(args: string[]): Promise<void> {
  installTestPrograms()
  // Users bring their own Claude Code; the tests have one of their own.
  installPackages(join(root, 'tests', 'claude'))
  const check = () => run('tools/check.mjs')
  // Times are not judged here; the measures must only go on working.
  const measure = () => run('tools/run.mjs', 'bench', '--short')
  const [checked, measured] = await Promise.all([check(), build().then(measure)])
  let failed = await test(args)
  // What a busy machine has made fail holds by itself. Whoever sits before the screen decides that alone.
  const mayRepeat = Boolean(process.env.CI)
  for (let time = 0; failed && mayRepeat && time < 2; time++) failed = await test(failed)
  const ready = [checked || (mayRepeat && (await check())), measured || (mayRepeat && (await measure()))]
  if (!ready.every(Boolean)) console.error('Checks or measures have failed: see above the tests.')
  process.exitCode = !failed && ready.every(Boolean) ? 0 : 1
}

/** Answers with the test files that failed, or with none when the run itself did. */
async function test(args: string[]): Promise<string[] | undefined> {
  const report = join(mkdtempSync(join(tmpdir(), 'quillmere-tests-')), 'report.json')
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  const vitest = join('node_modules', 'vitest', 'vitest.mjs')
  const isRight = await run(vitest, 'run', ...reporters, ...args)
  const files: { name: string; status: string }[] = existsSync(report)
    ? JSON.parse(readFileSync(report, 'utf8')).testResults
    : []
  rmSync(dirname(report), { recursive: true })
  return isRight ? undefined : files.filter(({ status }) => status === 'failed').map(({ name }) => name)
}

async function run(...args: string[]): Promise<boolean> {
  // Nothing here takes so long unless it waits for ever.
  const child = spawn(process.execPath, args, { cwd: root, stdio: 'inherit', timeout: 20 * 60_000 })
  const [code] = await once(child, 'exit')
  return code === 0
}
