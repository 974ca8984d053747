import {
  type AgentModelOption,
  codexGptEffortLevels,
  type EffortLevel,
  GLM_EFFORT_LEVELS,
  HIGH_LEVELS,
  XHIGH_HIGH_LEVELS,
} from './catalog.ts'
import { deepFreeze } from './freeze.ts'
import { usdTextTokenPricing } from './prices.ts'

/** The two APIs of OpenAI-compatible services: the Responses API and the Chat Completions API. */
export type WireApi = 'responses' | 'chat'

/** A template for the models that a user adds. */
interface StandardCustomModel {
  id: string
  label: string
  defaultUpstreamModel: string
  wireApiDefault: WireApi
  levels: EffortLevel[]
}

/** A model that the user added, together with the settings of its provider. */
export interface CustomModelConfig {
  id: string
  providerId: string
  providerLabel: string
  label: string
  standardModelId: string
  upstreamModel: string
  baseUrl: string
  wireApi: WireApi
  createdAt: string
  updatedAt: string
}

export interface CustomProviderModel {
  id: string
  label: string
  standardModelId: string
  upstreamModel: string
  createdAt: string
  updatedAt: string
}

export interface CustomModelProvider {
  id: string
  label: string
  runtimeId: 'codex'
  baseUrl: string
  wireApi: WireApi
  createdAt: string
  updatedAt: string
  models: CustomProviderModel[]
}

/** A record with the API key, as the main process stores it. The key is never sent to the page. */
export type WithApiKey<Record> = Record & { apiKey?: string }
/** A record without the API key, as the page gets it. It only says whether there is a key. */
export type WithKeyMark<Record> = Record & { hasApiKey: boolean }

/** Templates for the models that users add. The first one is used if a model's template id is unknown. */
export const STANDARD_CUSTOM_MODEL_CATALOG: readonly StandardCustomModel[] = deepFreeze([
  {
    id: 'gpt-5.4',
    label: 'GPT-5.4',
    defaultUpstreamModel: 'gpt-5.4',
    wireApiDefault: 'responses',
    levels: codexGptEffortLevels('gpt-5.4'),
  },
  {
    id: 'gpt-5.5',
    label: 'GPT-5.5',
    defaultUpstreamModel: 'gpt-5.5',
    wireApiDefault: 'responses',
    levels: codexGptEffortLevels('gpt-5.5'),
  },
  {
    id: 'kimi-k2.7',
    label: 'Kimi K2.7',
    defaultUpstreamModel: 'kimi-k2.7',
    wireApiDefault: 'chat',
    levels: HIGH_LEVELS,
  },
  {
    id: 'glm-5.2',
    label: 'GLM-5.2',
    defaultUpstreamModel: 'glm-5.2',
    wireApiDefault: 'chat',
    levels: GLM_EFFORT_LEVELS,
  },
  {
    id: 'qwen3.7-plus',
    label: 'Qwen3.7 Plus',
    defaultUpstreamModel: 'qwen3.7-plus',
    wireApiDefault: 'chat',
    levels: HIGH_LEVELS,
  },
  {
    id: 'deepseek-v4-pro',
    label: 'DeepSeek V4 Pro',
    defaultUpstreamModel: 'deepseek-v4-pro',
    wireApiDefault: 'chat',
    levels: XHIGH_HIGH_LEVELS,
  },
])

export const standardCustomModelById = (id?: string): StandardCustomModel =>
  STANDARD_CUSTOM_MODEL_CATALOG.find((row) => row.id === id) ?? STANDARD_CUSTOM_MODEL_CATALOG[0]!

const MODEL_PREFIX = 'custom:'

export const customAgentModelId = (configId: string) => `${MODEL_PREFIX}${configId}`

export const customConfigIdFromAgentModelId = (modelId?: string): string | undefined =>
  modelId?.startsWith(MODEL_PREFIX) ? modelId.slice(MODEL_PREFIX.length) : undefined

export const customModelProviderId = (providerId: string) => `custom-provider:${providerId}`

const version = 'v\\d+(?:(?:alpha|beta)\\d*)?'
const namesVersion = new RegExp(`/${version}(?:/|$)`)
const hasVersionTwice = new RegExp(`(/${version}(?:/[^/]+)?)/v1$`)

/** Normalizes the base URL of an OpenAI-compatible service. Appends "/v1" unless the URL already contains a version.
 * Some stored URLs have a version and "/v1" after it: that "/v1" is removed. */
export function normalizeCustomBaseUrl(baseUrl: string): string {
  const base = baseUrl.trim().replace(/\/+$/, '').replace(hasVersionTwice, '$1')
  return base === '' || namesVersion.test(base) ? base : `${base}/v1`
}

/** Returns the catalog entry of a model that the user added. */
export function buildCustomAgentModelOption(config: CustomModelConfig): AgentModelOption {
  const standard = standardCustomModelById(config.standardModelId)
  return {
    id: customAgentModelId(config.id),
    label: config.label || standard.label,
    provider: 'custom',
    providerInstanceId: customModelProviderId(config.providerId),
    providerInstanceLabel: config.providerLabel,
    upstreamModel: config.upstreamModel || standard.defaultUpstreamModel,
    aliases: [config.id, config.label, config.upstreamModel, standard.label].filter(Boolean),
    // The price is zero, because the user pays the provider directly.
    pricing: usdTextTokenPricing(0, 0, 0),
    levels: standard.levels,
  }
}
