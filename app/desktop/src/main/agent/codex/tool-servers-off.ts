import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { asRecord } from '../turn/fields.ts'

/** Settings of a thread that gets none of its user's tool servers, plug-ins and connected accounts. A page of the wiki may
 * tell its agent to use them. */
export function toolServersOff(codexHome: string) {
  const file = join(codexHome, 'config.toml')
  const servers = Object.keys(asRecord(existsSync(file) ? settingsIn(file).mcp_servers : {}))
  return {
    mcp_servers: Object.fromEntries(servers.map((name) => [name, { enabled: false }])),
    // Key by key: a table would replace the features that the process was started with, and Codex would write the key of the
    // model into a snapshot of the shell's environment.
    'features.apps': false,
    'features.plugins': false,
  }
}

function settingsIn(file: string) {
  try {
    return parse(readFileSync(file, 'utf8'))
  } catch {
    // The parser's own message shows the lines around a mistake, and what stands in them.
    throw new Error(`Unable to read ${file}`)
  }
}
