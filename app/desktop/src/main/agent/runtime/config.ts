import type { LocalRuntimeOverrides } from '@quillmere/domain/agent-settings'
import { DEFAULT_AGENT_MODEL } from '@quillmere/domain/catalog'
import { getApiRuntimeConfig, joinApiUrl } from '../../shell/api-config.ts'
import { appInfo } from '../../shell/app-info.ts'
import { expandHome } from '../../shell/home.ts'
import { type LocalCodexEnvKey, readLocalCodexEnv } from '../settings/local-cli-env.ts'
import { userCodexHomePath } from './homes.ts'

export interface CodexRuntimeConfig {
  /** Of the service's model gateway. */
  baseUrl: string
  /** The model of requests that name none. */
  model: string
  /** Stands in for the Codex that comes with the application; only for development. */
  binary?: string
  localBinary?: string
  localAppServerBinary?: string
  localHome?: string
  localClaudeBinary?: string
}

/** Read anew for each request, so that a saved change holds at once. */
export function codexRuntimeConfig(overrides: LocalRuntimeOverrides = {}): CodexRuntimeConfig {
  const saved = readLocalCodexEnv()
  const setting = (key: LocalCodexEnvKey, override?: string) =>
    override?.trim() || environment(key) || saved[key] || undefined
  return {
    baseUrl: environment('QUILLMERE_CODEX_BASE_URL') ?? quillmereModelGatewayBaseUrl(),
    model: setting('QUILLMERE_CODEX_MODEL') ?? DEFAULT_AGENT_MODEL,
    binary: appInfo().packaged ? undefined : environment('QUILLMERE_CODEX_BINARY'),
    localBinary: setting('QUILLMERE_LOCAL_CODEX_BINARY', overrides.codexBinary),
    localAppServerBinary: setting('QUILLMERE_LOCAL_CODEX_APP_SERVER_BINARY', overrides.appServerBinary),
    localHome: setting('QUILLMERE_LOCAL_CODEX_HOME', overrides.codexHome),
    localClaudeBinary: setting('QUILLMERE_LOCAL_CLAUDE_BINARY', overrides.claudeBinary),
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

export const resolveLocalCodexHome = ({ localHome } = codexRuntimeConfig()): string =>
  localHome ? expandHome(localHome) : userCodexHomePath()
