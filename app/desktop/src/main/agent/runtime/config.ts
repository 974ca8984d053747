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
  /** Of the service's model gateway. */
  baseUrl: string
  /** The model of requests that name none. */
  model: string
  /** Stands in for the Codex that comes with the application; only for development. */
  binary?: string
  /** Where the user's own agent programs are; empty texts where nothing is set. */
  paths: LocalRuntimePaths
}

/** Read anew for each request, so that a saved change holds at once. */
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

/** As the agent wants it: ending in "/v1". */
export function normalizeBaseUrl(url: string): string {
  const base = joinApiUrl(url, '').slice(0, -1)
  return base.endsWith('/v1') ? base : `${base}/v1`
}
