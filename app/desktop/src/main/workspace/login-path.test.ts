import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { askLoginShell } from './login-path.ts'
import { emptyFolder } from './testing/repositories.ts'

afterEach(() => vi.unstubAllEnvs())

test('an application without a terminal finds what its user finds in one', async () => {
  const shell = join(emptyFolder(), 'shell')
  writeFileSync(shell, '#!/bin/sh\necho "PATH=/noise"\nPATH="/home/ann/.cargo/bin:$PATH" "$2"\n')
  chmodSync(shell, 0o755)
  vi.stubEnv('SHELL', shell)
  vi.stubEnv('PATH', '/usr/bin:/bin')
  vi.stubEnv('TERM', 'xterm')
  await askLoginShell()
  expect(process.env.PATH).toBe('/usr/bin:/bin')
  vi.stubEnv('TERM', undefined)
  await askLoginShell()
  expect(process.env.PATH).toBe('/home/ann/.cargo/bin:/usr/bin:/bin')
  vi.stubEnv('SHELL', '/nowhere')
  await askLoginShell()
  expect(process.env.PATH).toBe('/home/ann/.cargo/bin:/usr/bin:/bin')
})
