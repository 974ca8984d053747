// Everything that must hold before a change lands: checks, build, tests.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { installPackages, root } from './prepare.mjs'

installPackages()

const run = (command, args) => {
  const { status } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  if (status !== 0) process.exit(status ?? 1)
}
run(process.execPath, ['tools/check.mjs'])
run(join(root, 'node_modules', '.bin', 'vitest'), ['run'])
