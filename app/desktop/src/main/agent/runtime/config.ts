import {
  forEachLocalPath,
  LOCAL_PATH_VARIABLES,
  type LocalRuntimePaths,
} from '@quillmere/domain/agent-clients'
import type { LocalRuntimeOverrides } from '@quillmere/domain/agent-settings'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { getApiRuntimeConfig, joinApiUrl } from '../../shell/api-config.ts'
import { appInfo } from '../../shell/app-info.ts'
import { readLocalCodexEnv } from '../settings/local-cli-env.ts'

export interface AgentRuntimeConfig {
  /** URL of Quillmere's model gateway. */
  baseUrl: string
  /** Model for requests that don't name one. */
  model: string
  /** Path of a Codex program that replaces the bundled one; for development only. */
  binary?: string
  /** Configured paths of the agent programs that the user has installed. A path that isn't configured is an empty
   * string. */
  paths: LocalRuntimePaths
}

/** Returns the current configuration. Reads the settings file at each call, so that saved changes apply at once. */
export function agentRuntimeConfig(overrides: LocalRuntimeOverrides = {}): AgentRuntimeConfig {
  const saved = readLocalCodexEnv()
  const setting = (key: string) => environment(key) || saved[key]
  return {
    baseUrl: environment('QUILLMERE_CODEX_BASE_URL') ?? quillmereModelGatewayBaseUrl(),
    model: setting('QUILLMERE_CODEX_MODEL') || DEFAULT_AGENT_MODEL,
    binary: appInfo().packaged ? undefined : environment('QUILLMERE_CODEX_BINARY'),
    paths: forEachLocalPath((name) => overrides[name]?.trim() || setting(LOCAL_PATH_VARIABLES[name])),
  }
}

const environment = (name: string): string | undefined =>
  process.env[name]?.trim() ? process.env[name] : undefined

const quillmereModelGatewayBaseUrl = () => joinApiUrl(getApiRuntimeConfig().baseUrl, '/model/openai')

/** Returns the URL with "/v1" at its end, as Codex needs it. */
export function normalizeBaseUrl(url: string): string {
  const base = joinApiUrl(url, '').slice(0, -1)
  return base.endsWith('/v1') ? base : `${base}/v1`
}
