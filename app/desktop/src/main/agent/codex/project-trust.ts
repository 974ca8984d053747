import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { isPathInside } from '../../shell/path-inside.ts'

/** As much as Codex reads of them by itself. */
const longestRules = 32 * 1024

/** Lets a thread use the tool servers and hooks of a repository, or not. Codex notes in its user's own settings what it
 * is not told here. Of a repository that it does not trust it reads no rules either, depending on its version: so they
 * are handed over. */
export async function projectTrust(cwd: string, permissionMode: AgentPermissionMode) {
  const trusted = permissionMode === 'full-access'
  const folders = [cwd, await realpath(cwd).catch(() => cwd)]
  const trust_level = trusted ? 'trusted' : 'untrusted'
  const projects = Object.fromEntries(folders.map((folder) => [folder, { trust_level }]))
  if (trusted) return { config: { projects } }
  const rules = await readProjectRules(cwd)
  return {
    config: { projects, project_doc_max_bytes: 0 },
    ...(rules && { developerInstructions: `Instructions of this repository (AGENTS.md):\n\n${rules}` }),
  }
}

async function readProjectRules(cwd: string): Promise<string | undefined> {
  const folder = await realpath(cwd).catch(() => cwd)
  for (const name of ['AGENTS.override.md', 'AGENTS.md']) {
    // A link may lead to another file of the repository, but to none of its user's.
    const path = await realpath(join(cwd, name)).catch(() => undefined)
    if (path && isPathInside(folder, path) && (await stat(path)).isFile())
      return (await text(createReadStream(path, { end: longestRules - 1 }))).trim()
  }
  return undefined
}
