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
  /** URL of the service's model gateway. */
  baseUrl: string
  /** Model for requests that don't name one. */
  model: string
  /** Path of a Codex that replaces the bundled one; for development only. */
  binary?: string
  /** Paths of the user's own agent programs; empty strings if not set. */
  paths: LocalRuntimePaths
}

/** Returns the current configuration. Called for each request, so that saved changes apply at once. */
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

/** Returns the URL in the form that Codex needs, ending in "/v1". */
export function normalizeBaseUrl(url: string): string {
  const base = joinApiUrl(url, '').slice(0, -1)
  return base.endsWith('/v1') ? base : `${base}/v1`
}
