/** Where the user's own Codex and Claude Code are: what is saved, what is found, and what counts. */

import { existsSync } from 'node:fs'
import type {
  LocalCodexSettingsInfo,
  LocalRuntimeOverrides,
  LocalRuntimePaths,
} from '@quillmere/domain/agent-settings'
import { expandHome } from '../../shell/home.ts'
import { terminalKnown } from '../../workspace/user-terminal.ts'
import {
  resolveSystemClaudeCodeBinary,
  resolveSystemCodexBinary,
  tryResolveLocalClaudeCodeBinary,
  tryResolveLocalCodexAppServerBinary,
  tryResolveLocalCodexCliBinary,
} from '../runtime/binaries.ts'
import { type CodexRuntimeConfig, codexRuntimeConfig, resolveLocalCodexHome } from '../runtime/config.ts'
import { userCodexHomePath } from '../runtime/homes.ts'
import { codexLaunchCommandPreview, localCodexAppServerArgs } from '../runtime/launch.ts'
import {
  changeLocalCodexEnv,
  codexRuntimeEnvPath,
  type LocalCodexEnvKey,
  readLocalCodexEnv,
} from './local-cli-env.ts'

const keys: Record<keyof LocalRuntimePaths, LocalCodexEnvKey> = {
  codexBinary: 'QUILLMERE_LOCAL_CODEX_BINARY',
  appServerBinary: 'QUILLMERE_LOCAL_CODEX_APP_SERVER_BINARY',
  codexHome: 'QUILLMERE_LOCAL_CODEX_HOME',
  claudeBinary: 'QUILLMERE_LOCAL_CLAUDE_BINARY',
}
const names = Object.keys(keys) as (keyof LocalRuntimePaths)[]

const claudeArgs = ['--print', '--model', 'claude-fable-5', '--effort', 'xhigh']

export async function getLocalCodexSettings(): Promise<LocalCodexSettingsInfo> {
  await terminalKnown()
  return localCodexSettingsInfo(codexRuntimeConfig(), {})
}

/** Holds from the next turn on: every turn reads the file. */
export async function saveLocalCodexSettings(input: LocalRuntimeOverrides): Promise<LocalCodexSettingsInfo> {
  await changeLocalCodexEnv(Object.fromEntries(names.map((name) => [keys[name], input[name] ?? ''])))
  return getLocalCodexSettings()
}

export const resetLocalCodexSettings = (): Promise<LocalCodexSettingsInfo> => saveLocalCodexSettings({})

/** Where the saved path of a program is gone another one stands in for it. A path that was typed just now has to be
 * right. */
export function assertDraftExists(draft: LocalRuntimeOverrides): void {
  const saved = readLocalCodexEnv()
  for (const name of ['codexBinary', 'appServerBinary', 'claudeBinary'] as const) {
    const path = draft[name]?.trim()
    if (path && path !== saved[keys[name]] && isMissing(path)) throw new Error(`${path} does not exist.`)
  }
}

const isMissing = (path?: string) => !!path && !existsSync(expandHome(path))

/** The draft of a test stands in for what is saved. */
export function localCodexSettingsInfo(
  configuration: CodexRuntimeConfig,
  draft: LocalRuntimeOverrides,
): LocalCodexSettingsInfo {
  const file = readLocalCodexEnv()
  const saved = (name: keyof LocalRuntimePaths) => draft[name]?.trim() || file[keys[name]] || ''
  const codex = resolveSystemCodexBinary() ?? ''
  const claude = resolveSystemClaudeCodeBinary() ?? ''
  const { localBinary, localAppServerBinary, localHome, localClaudeBinary } = configuration
  const configured: LocalRuntimeOverrides = {
    codexBinary: localBinary,
    appServerBinary: localAppServerBinary,
    codexHome: localHome,
    claudeBinary: localClaudeBinary,
  }
  const codexBinary = tryResolveLocalCodexCliBinary(configuration) ?? ''
  const appServerBinary = tryResolveLocalCodexAppServerBinary(configuration) ?? ''
  const claudeBinary = tryResolveLocalClaudeCodeBinary(configuration) ?? ''
  return {
    configPath: codexRuntimeEnvPath(),
    saved: {
      codexBinary: saved('codexBinary'),
      appServerBinary: saved('appServerBinary'),
      codexHome: saved('codexHome'),
      claudeBinary: saved('claudeBinary'),
    },
    defaults: {
      codexBinary: codex,
      appServerBinary: codex,
      codexHome: userCodexHomePath(),
      claudeBinary: claude,
    },
    missing: Object.fromEntries(Object.entries(configured).filter(([, path]) => isMissing(path))),
    effective: {
      codexBinary,
      appServerBinary,
      codexHome: resolveLocalCodexHome(configuration),
      claudeBinary,
      appServerArgs: localCodexAppServerArgs,
      appServerCommand: codexLaunchCommandPreview(appServerBinary || 'codex', localCodexAppServerArgs),
      claudeCommand: codexLaunchCommandPreview(claudeBinary || 'claude', claudeArgs),
    },
  }
}
