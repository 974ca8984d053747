import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { endOnQuit, runQuitHooks } from './quit.ts'
import { useThrowAwayHome } from './testing/home.ts'
import { writeFileSafely } from './write-file.ts'

const home = useThrowAwayHome()

test('the application ends when all is written, also what its end has begun', async () => {
  const write = (name: string) => writeFileSafely(join(home.path, name), name)
  endOnQuit({ end: async () => void write('last words'), force: () => {} })
  void write('permission')
  void write('permission')
  await runQuitHooks()
  for (const name of ['permission', 'last words'])
    expect(readFileSync(join(home.path, name), 'utf8')).toBe(name)
})
