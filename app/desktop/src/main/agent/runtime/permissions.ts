/** What an agent may do without asking; nobody is there to be asked. */
import { lstatSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { AgentPermissionMode } from '@quillmere/domain/permission-mode'
import { runGit } from '../../workspace/git/run.ts'
import type { SessionRuntime } from '../types.ts'

export const codexApprovalPolicy = {
  granular: {
    sandbox_approval: false,
    rules: false,
    skill_approval: false,
    request_permissions: false,
    mcp_elicitations: false,
  },
}

type TurnSandboxPolicy =
  | { type: 'dangerFullAccess' }
  | { type: 'readOnly'; networkAccess: true }
  | {
      type: 'workspaceWrite'
      writableRoots: string[]
      networkAccess: true
      excludeTmpdirEnvVar: false
      excludeSlashTmp: false
    }

export async function buildSandboxPolicy(
  cwd: string,
  permissionMode: AgentPermissionMode,
  readsOnly = false,
): Promise<TurnSandboxPolicy> {
  if (readsOnly) return { type: 'readOnly', networkAccess: true }
  if (permissionMode === 'full-access') return { type: 'dangerFullAccess' }
  return {
    type: 'workspaceWrite',
    writableRoots: await resolveAutoWritableRoots(cwd),
    networkAccess: true,
    excludeTmpdirEnvVar: false,
    excludeSlashTmp: false,
  }
}

/** The working directory and the Git folders that a commit in it writes to. Of a worktree Git is asked again only when
 * the files that name them have changed: it would take as long as all else before a turn. */
async function resolveAutoWritableRoots(cwd: string): Promise<string[]> {
  const known = knownGitFolders.get(cwd)
  if (known && known.layout === layoutOf(cwd, known.gitFolder)) return known.roots
  const folders = await resolveGitPaths(cwd, ['--git-dir', '--git-common-dir'])
  const roots = [...new Set([cwd, ...folders].map((path) => resolve(path)))]
  const [gitFolder = ''] = folders
  const layout = layoutOf(cwd, gitFolder)
  if (layout) knownGitFolders.set(cwd, { gitFolder, roots, layout })
  else knownGitFolders.delete(cwd)
  return roots
}

const knownGitFolders = new Map<string, { gitFolder: string; roots: string[]; layout: string }>()

/** Nothing where there is no worktree: Git may look further than in the folder itself. */
function layoutOf(cwd: string, gitFolder: string): string | undefined {
  try {
    const files = [join(cwd, '.git'), join(gitFolder, 'commondir')].map((path) => lstatSync(path))
    return files.map(({ dev, ino, ctimeMs }) => `${dev}:${ino}:${ctimeMs}`).join()
  } catch {
    return undefined
  }
}

async function resolveGitPaths(cwd: string, names: string[]): Promise<string[]> {
  try {
    const signal = AbortSignal.timeout(5000)
    const { stdout } = await runGit(['rev-parse', '--path-format=absolute', ...names], cwd, { signal })
    return stdout.split(/\r?\n/).filter(Boolean)
  } catch {
    return []
  }
}

/** The user's own Codex keeps its own provider. */
export const threadModelParams = ({ model, provider }: SessionRuntime) =>
  provider === 'local-codex' ? { model } : { model, modelProvider: provider }
