/** Working directories of agents. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { QuickMessageWorkspace } from '@quillmere/domain/agent-turn'
import { normalizeWorkspaceLocation } from '@quillmere/domain/workspace-location'
import type { SshLocation, WorkspaceLocation } from '@quillmere/domain/workspace-records'
import { expandHome } from '../../shell/home.ts'
import { remoteInputAdvice } from '../prompts/remote-workspace.ts'
import {
  normalizeQuickMessageConversationId,
  quickMessageWorkspacePath,
  runtimeUserSegment,
} from './homes.ts'

/** Returns the working directory: the worktree itself, or the local proxy folder of a worktree on an SSH host.
 * Doesn't check that a local folder exists. */
export function resolveCodexCwd(worktreePath: string, location: WorkspaceLocation | undefined): string {
  const normal = normalizeWorkspaceLocation(location)
  if (normal.kind === 'local') return expandHome(worktreePath)
  const proxy = expandHome(normal.proxyPath)
  mkdirSync(proxy, { recursive: true })
  const readme = join(proxy, 'README.md')
  if (!existsSync(readme)) writeFileSync(readme, proxyReadme(normal.target, worktreePath))
  return proxy
}

const proxyReadme = (target: string, worktreePath: string) =>
  [
    '# Quillmere Remote Workspace Proxy',
    '',
    `SSH target: ${target}`,
    `Remote worktree: ${worktreePath}`,
    '',
    'This directory is only a local proxy. The repository is on the remote SSH host.',
    '',
  ].join('\n')

export interface ResolvedQuickMessageWorkspace {
  worktreePath: string
  location?: Required<SshLocation>
  /** Part of the prompt that tells the agent where it works. */
  prompt: string
}

/** Returns the workspace of a quick message conversation. Throws if an SSH workspace has no host or folder. */
export function resolveQuickMessageWorkspace(
  userId: string,
  conversationId: string,
  workspace: QuickMessageWorkspace | undefined,
): ResolvedQuickMessageWorkspace {
  const ownFolder = () => quickMessageWorkspacePath(userId, conversationId)
  if (workspace?.kind === 'ssh') {
    const target = workspace.target?.trim()
    const directory = workspace.path?.trim()
    if (!target || !directory) throw new Error('SSH quick message workspace requires a target and directory.')
    const proxyPath = workspace.proxyPath?.trim() || ownFolder()
    mkdirSync(expandHome(proxyPath), { recursive: true })
    return {
      worktreePath: directory,
      location: { kind: 'ssh', target, proxyPath },
      prompt: sshWorkspaceRules(target, directory, proxyPath),
    }
  }
  const folder = localQuickMessageFolder(userId, conversationId, workspace?.path)
  mkdirSync(folder, { recursive: true })
  return { worktreePath: folder, prompt: localWorkspaceRules(folder) }
}

/** Returns the folder that the user has chosen for a conversation, or else the conversation's own folder. */
export function localQuickMessageFolder(userId: string, conversationId: string, path = ''): string {
  const chosen = path.trim()
  return chosen && !isOwnFolderElsewhere(chosen, userId, conversationId)
    ? expandHome(chosen)
    : quickMessageWorkspacePath(userId, conversationId)
}

/** True if the path is the conversation's own folder on another machine, where the conversation began. */
function isOwnFolderElsewhere(path: string, userId: string, conversationId: string): boolean {
  if (existsSync(expandHome(path))) return false
  const own = [
    'quick-messages',
    'users',
    runtimeUserSegment(userId),
    normalizeQuickMessageConversationId(conversationId),
  ]
  return (
    own.join('/') ===
    path
      .split(/[\\/]+/)
      .filter(Boolean)
      .slice(-own.length)
      .join('/')
  )
}

const localWorkspaceRules = (folder: string) =>
  [
    `You may create local temporary files or scripts only inside this quick-message session workspace: ${folder}`,
    'Each quick-message conversation has its own workspace directory for later review.',
  ].join('\n')

const sshWorkspaceRules = (target: string, directory: string, proxyPath: string) =>
  [
    'This quick-message conversation uses a remote SSH workspace.',
    '',
    `SSH target: ${target}`,
    `Remote working directory: ${directory}`,
    `Local proxy cwd: ${proxyPath}`,
    '',
    'The local cwd is only a proxy directory for the local Codex app-server.',
    "Do not treat local proxy files as the user's project files.",
    'Do not install Codex or the Quillmere app-server on the remote host.',
    '',
    'Run remote business commands through `quillmere-remote-exec`; do not call `ssh` directly.',
    'Quillmere will execute those commands through its managed SSH executor from the remote working directory.',
    'Examples:',
    'quillmere-remote-exec pwd',
    "quillmere-remote-exec --shell 'pwd && ls -la'",
    'quillmere-remote-exec git status --short',
    ...remoteInputAdvice(target),
    '',
    'You may inspect the remote environment and use installed remote tools through SSH as needed.',
    'Prefer running commands from the remote working directory unless the user asks otherwise.',
  ].join('\n')
