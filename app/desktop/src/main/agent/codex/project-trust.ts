import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { isPathInside } from '../../shell/path-inside.ts'

/** Maximum number of bytes to read from a rules file. Codex itself has the same limit. */
const maxRulesLength = 32 * 1024

/** Returns thread settings that allow or forbid the tool servers and hooks of a repository. Without these settings,
 * Codex would save its own choice in the user's settings. */
export async function projectTrust(cwd: string, permissionMode: AgentPermissionMode) {
  const trusted = permissionMode === 'full-access'
  const folders = [cwd, await realpath(cwd).catch(() => cwd)]
  const trust_level = trusted ? 'trusted' : 'untrusted'
  const projects = Object.fromEntries(folders.map((folder) => [folder, { trust_level }]))
  return trusted ? { projects } : { projects, project_doc_max_bytes: 0 }
}

/** Returns the rules of a repository, to be sent as part of the first prompt of a thread. If a repository isn't
 * trusted, Codex itself reads no rules or, depending on its version, also follows links to rules elsewhere. */
export async function projectRules(cwd: string, permissionMode: AgentPermissionMode): Promise<string> {
  const rules = permissionMode === 'full-access' ? undefined : await readProjectRules(cwd)
  if (!rules) return ''
  return `Instructions of this repository (AGENTS.md):\n\n<INSTRUCTIONS>\n${rules}\n</INSTRUCTIONS>\n\n`
}

async function readProjectRules(cwd: string): Promise<string | undefined> {
  const folder = await realpath(cwd).catch(() => cwd)
  for (const name of ['AGENTS.override.md', 'AGENTS.md']) {
    // A link may point to another file of the repository, but not to any other file of the user.
    const path = await realpath(join(cwd, name)).catch(() => undefined)
    if (path && isPathInside(folder, path) && (await stat(path)).isFile())
      return (await text(createReadStream(path, { end: maxRulesLength - 1 }))).trim()
  }
  return undefined
}
