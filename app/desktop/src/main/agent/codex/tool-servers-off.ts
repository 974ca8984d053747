import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { asRecord } from '../turn/fields.ts'

/** Returns the settings of a thread without the user's tool servers, plugins and connected accounts. A wiki page
 * could tell its agent to use them. */
export function toolServersOff(codexHome: string) {
  const file = join(codexHome, 'config.toml')
  const servers = Object.keys(asRecord(existsSync(file) ? settingsIn(file).mcp_servers : {}))
  return {
    mcp_servers: Object.fromEntries(servers.map((name) => [name, { enabled: false }])),
    // Set each key separately. A table would replace the features that the process was started with, and Codex would
    // write the model's key into a snapshot of the shell's environment.
    'features.apps': false,
    'features.plugins': false,
  }
}

function settingsIn(file: string) {
  try {
    return parse(readFileSync(file, 'utf8'))
  } catch {
    // The parser's own message quotes the lines around the mistake, which may contain secrets.
    throw new Error(`Unable to read ${file}`)
  }
}
