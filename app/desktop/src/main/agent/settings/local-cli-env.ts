import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { LOCAL_PATH_VARIABLES } from '@quillmere/domain/agent-clients'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import { quillmereRuntimePath } from '../../shell/home.ts'
import { writeFileSafely } from '../../shell/write-file.ts'

/** Variables that the settings file `codex.env` can contain, in the order in which they are written. */
const knownKeys = ['QUILLMERE_CODEX_MODEL', ...Object.values(LOCAL_PATH_VARIABLES)]
type LocalCodexEnv = Record<string, string | undefined>

export const codexRuntimeEnvPath = () => join(quillmereRuntimePath(), 'codex.env')

/** Returns the saved settings for the Codex and Claude Code that the user has installed, mainly their paths. Reads the
 * file at each call, so that changes apply at once. */
export function readLocalCodexEnv(): LocalCodexEnv {
  let text: string
  try {
    text = readFileSync(codexRuntimeEnvPath(), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw error
  }
  return parseLocalCodexEnv(text)
}

export function parseLocalCodexEnv(text: string): LocalCodexEnv {
  const values: LocalCodexEnv = {}
  for (const line of text.split(/\r?\n/).map((line) => line.trim())) {
    const split = line.indexOf('=')
    if (line.startsWith('#') || split < 1) continue
    const key = line.slice(0, split).trim()
    if (knownKeys.includes(key)) values[key] = unquoteEnvValue(line.slice(split + 1).trim())
  }
  return values
}

/** Removes the quotes around a value. Backslashes stay as they are, because they belong to Windows paths. */
function unquoteEnvValue(value: string): string {
  const quote = value[0]
  const quoted = value.length > 1 && (quote === '"' || quote === "'") && value.endsWith(quote)
  return quoted ? value.slice(1, -1) : value
}

const runInOrder = createKeyedChain()

/** Saves the given variables. An empty value deletes a variable. Variables that aren't in `changes` are kept. */
export const changeLocalCodexEnv = (changes: LocalCodexEnv): Promise<void> =>
  runInOrder('env', () => writeLocalCodexEnv({ ...readLocalCodexEnv(), ...changes }))

function writeLocalCodexEnv(values: LocalCodexEnv): Promise<void> {
  const lines = knownKeys.flatMap((key) => {
    // Remove line breaks, because the text after one would be read as another variable.
    const value = values[key]?.replace(/[\r\n]+/g, '').trim()
    return value ? [`${key}="${value}"\n`] : []
  })
  return writeFileSafely(codexRuntimeEnvPath(), lines.join(''), { mode: 0o600 })
}
