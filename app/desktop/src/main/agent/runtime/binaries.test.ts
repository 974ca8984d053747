import { join } from 'node:path'
import { expect, test } from 'vitest'
import { emptyFolder, writeFiles } from '../../workspace/testing/repositories.ts'
import { programBehindShim } from './binaries.ts'

test('the program behind a command shim is found, whichever package manager has written it', () => {
  const folder = emptyFolder()
  writeFiles(folder, {
    'npm.cmd': `SETLOCAL\r\nCALL :find_dp0\r\n"%dp0%\\node_modules\\claude\\claude.exe"   %*\r\n`,
    'script.cmd': `IF EXIST "%dp0%\\node.exe" (\r\n) \r\nendLocal & "%_prog%"  "%dp0%\\lib\\cli.js" %*\r\n`,
    'pnpm.CMD': `@IF EXIST "%~dp0\\node.exe" (\r\n  "%~dp0\\node.exe"  "%~dp0\\..\\cli.js" %*\r\n)\r\n`,
    'own.cmd': '@claude.exe --verbose %*\r\n',
  })
  const behind = (name: string) => programBehindShim(join(folder, name))
  expect(behind('npm.cmd')).toBe(join(folder, 'node_modules\\claude\\claude.exe'))
  expect(behind('script.cmd')).toBe(join(folder, 'lib\\cli.js'))
  expect(behind('pnpm.CMD')).toBe(join(folder, '..\\cli.js'))
  expect(behind('own.cmd')).toBe(join(folder, 'own.cmd'))
})
