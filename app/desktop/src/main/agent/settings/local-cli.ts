/** Reads and saves the settings for the Codex and Claude Code that the user has installed: the saved paths, the ones
 * found on this machine, and the ones that are used. */
import {
  forEachLocalPath,
  LOCAL_PATH_VARIABLES,
  type LocalRuntimePaths,
} from '@quillmere/domain/agent-clients'
import type { LocalCodexSettingsInfo, LocalRuntimeOverrides } from '@quillmere/domain/agent-settings'
import { shellEnvironmentReady } from '../../workspace/shell-environment.ts'
import { localClients } from '../clients/clients.ts'
import { type AgentRuntimeConfig, agentRuntimeConfig } from '../runtime/config.ts'
import { codexLaunchCommandPreview, localCodexAppServerArgs } from '../runtime/launch.ts'
import { changeLocalCodexEnv, codexRuntimeEnvPath, readLocalCodexEnv } from './local-cli-env.ts'

const claudeArgs = ['--print', '--model', 'claude-fable-5', '--effort', 'xhigh']

export async function getLocalCodexSettings(): Promise<LocalCodexSettingsInfo> {
  await shellEnvironmentReady()
  return localCodexSettingsInfo(agentRuntimeConfig(), {})
}

/** Saves the paths. They apply from the next prompt on. */
export async function saveLocalCodexSettings(input: LocalRuntimeOverrides): Promise<LocalCodexSettingsInfo> {
  const variables = Object.entries(LOCAL_PATH_VARIABLES) as [keyof LocalRuntimePaths, string][]
  await changeLocalCodexEnv(Object.fromEntries(variables.map(([name, key]) => [key, input[name] ?? ''])))
  return getLocalCodexSettings()
}

export const resetLocalCodexSettings = (): Promise<LocalCodexSettingsInfo> => saveLocalCodexSettings({})

function locate(set: LocalRuntimeOverrides): LocalRuntimePaths {
  const found: LocalRuntimeOverrides = Object.assign(
    {},
    ...Object.values(localClients).map((client) => client.locate(set)),
  )
  return forEachLocalPath((name) => found[name])
}

/** Returns the settings for display. `draft` contains values that the user is testing before saving them. They replace
 * the saved ones. */
export function localCodexSettingsInfo(
  { paths }: AgentRuntimeConfig,
  draft: LocalRuntimeOverrides,
): LocalCodexSettingsInfo {
  const file = readLocalCodexEnv()
  const effective = locate(paths)
  const { appServerBinary, claudeBinary } = effective
  return {
    configPath: codexRuntimeEnvPath(),
    saved: forEachLocalPath((name) => draft[name]?.trim() || file[LOCAL_PATH_VARIABLES[name]]),
    defaults: locate({}),
    effective: {
      ...effective,
      appServerArgs: localCodexAppServerArgs,
      appServerCommand: codexLaunchCommandPreview(appServerBinary || 'codex', localCodexAppServerArgs),
      claudeCommand: codexLaunchCommandPreview(claudeBinary || 'claude', claudeArgs),
    },
  }
}
