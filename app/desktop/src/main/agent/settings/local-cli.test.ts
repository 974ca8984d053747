import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { getLocalCodexSettings, resetLocalCodexSettings, saveLocalCodexSettings } from './local-cli.ts'
import { codexRuntimeEnvPath, parseLocalCodexEnv } from './local-cli-env.ts'

const home = useThrowAwayHome()
beforeEach(() => void vi.stubEnv('PATH', '/nowhere'))
const file = () => readFileSync(codexRuntimeEnvPath(), 'utf8')

test('the file of local programs is read as people write it', () => {
  const text = [
    '# mine',
    'QUILLMERE_LOCAL_CODEX_BINARY="C:\\tools\\codex.exe"\r',
    "  QUILLMERE_LOCAL_CLAUDE_BINARY = '/opt/my claude' ",
    'QUILLMERE_LOCAL_CODEX_HOME=~/old',
    'QUILLMERE_LOCAL_CODEX_HOME=~/new',
    'OTHER=1',
    '=x',
    'QUILLMERE_CODEX_MODEL',
  ]
  expect(parseLocalCodexEnv(text.join('\n'))).toEqual({
    QUILLMERE_LOCAL_CODEX_BINARY: 'C:\\tools\\codex.exe',
    QUILLMERE_LOCAL_CLAUDE_BINARY: '/opt/my claude',
    QUILLMERE_LOCAL_CODEX_HOME: '~/new',
  })
})

test('paths are saved as typed, shown beside what counts, and removed without touching the default model', async () => {
  mkdirSync(dirname(codexRuntimeEnvPath()), { recursive: true })
  writeFileSync(codexRuntimeEnvPath(), '# mine\nQUILLMERE_CODEX_MODEL=gpt-5.5\n')
  chmodSync(codexRuntimeEnvPath(), 0o644)
  const program = join(home.path, 'my codex')
  const paths = { codexBinary: ' ~/my codex ', codexHome: 'C:\\codex\\home\n', claudeBinary: '' }
  const info = await saveLocalCodexSettings(paths)
  expect(info.saved).toEqual({
    codexBinary: '~/my codex',
    appServerBinary: '',
    codexHome: 'C:\\codex\\home',
    claudeBinary: '',
  })
  expect(info.effective).toMatchObject({
    codexBinary: program,
    appServerBinary: program,
    appServerCommand: `${JSON.stringify(program)} app-server --stdio --enable image_generation`,
    claudeCommand: expect.stringMatching(/claude --print --model claude-fable-5 --effort xhigh$/),
  })
  const written = file()
  expect(written).toBe(
    'QUILLMERE_CODEX_MODEL="gpt-5.5"\nQUILLMERE_LOCAL_CODEX_BINARY="~/my codex"\nQUILLMERE_LOCAL_CODEX_HOME="C:\\codex\\home"\n',
  )
  if (process.platform !== 'win32') expect(statSync(codexRuntimeEnvPath()).mode & 0o777).toBe(0o600)
  await saveLocalCodexSettings(info.saved)
  expect(file()).toBe(written)

  vi.stubEnv('QUILLMERE_LOCAL_CODEX_BINARY', '/bin/sh')
  const { saved, effective } = await getLocalCodexSettings()
  expect([saved.codexBinary, effective.codexBinary]).toEqual(['~/my codex', '/bin/sh'])

  await resetLocalCodexSettings()
  expect(file()).toBe('QUILLMERE_CODEX_MODEL="gpt-5.5"\n')
})
