import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { isPathInside } from '../../shell/path-inside.ts'

/** As much as Codex reads of them by itself. */
const maxRulesLength = 32 * 1024

/** Lets a thread use the tool servers and hooks of a repository, or not. Codex notes in its user's own settings what it
 * is not told here. */
export async function projectTrust(cwd: string, permissionMode: AgentPermissionMode) {
  const trusted = permissionMode === 'full-access'
  const folders = [cwd, await realpath(cwd).catch(() => cwd)]
  const trust_level = trusted ? 'trusted' : 'untrusted'
  const projects = Object.fromEntries(folders.map((folder) => [folder, { trust_level }]))
  return trusted ? { projects } : { projects, project_doc_max_bytes: 0 }
}

/** What comes before the first prompt of a thread, as a word of the user. Of a repository that it does not trust Codex
 * reads no rules by itself, or also those behind a link, depending on its version. */
export async function projectRules(cwd: string, permissionMode: AgentPermissionMode): Promise<string> {
  const rules = permissionMode === 'full-access' ? undefined : await readProjectRules(cwd)
  if (!rules) return ''
  return `Instructions of this repository (AGENTS.md):\n\n<INSTRUCTIONS>\n${rules}\n</INSTRUCTIONS>\n\n`
}

async function readProjectRules(cwd: string): Promise<string | undefined> {
  const folder = await realpath(cwd).catch(() => cwd)
  for (const name of ['AGENTS.override.md', 'AGENTS.md']) {
    // A link may lead to another file of the repository, but to none of its user's.
    const path = await realpath(join(cwd, name)).catch(() => undefined)
    if (path && isPathInside(folder, path) && (await stat(path)).isFile())
      return (await text(createReadStream(path, { end: maxRulesLength - 1 }))).trim()
  }
  return undefined
}
