/** Where the user's own agent programs are: what is saved, what is found, and what counts. */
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

/** Holds from the next turn on: every turn reads the file. */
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

/** The draft of a test stands in for what is saved. */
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
