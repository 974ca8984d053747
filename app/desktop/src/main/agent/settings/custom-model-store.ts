/** Reads the models and providers that the user added. Their API keys are sealed in the file. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  type CustomModelConfig,
  type CustomModelProvider,
  type CustomProviderModel,
  customModelProviderId,
  normalizeCustomBaseUrl,
  standardCustomModelById,
  type WireApi,
  type WithApiKey,
} from '@quillmere/domain/custom-models'
import { pathSegment } from '@quillmere/domain/path-segment'
import { quillmereRuntimePath } from '../../shell/home.ts'
import { open } from '../../shell/secret-store.ts'

/** A provider as the file has it: `apiKey` is sealed, or plain in an older file. */
export type StoredProvider = WithApiKey<CustomModelProvider>
type Fields = Record<string, unknown>

export const customModelsStorePath = () => join(quillmereRuntimePath(), 'custom-models', 'custom-models.json')

/** Empty for an id that names nothing; the id also names a folder. */
export const sanitizeCustomModelId = (id: unknown): string =>
  pathSegment(id, { allowed: /[A-Za-z0-9._=-]/, join: '_', max: 120, fallback: '' })

export function readStoredProviders(): StoredProvider[] {
  let text: string
  try {
    text = readFileSync(customModelsStorePath(), 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw unreadable(error)
  }
  try {
    return parseStoredProviders(JSON.parse(text))
  } catch (error) {
    throw unreadable(error)
  }
}

const unreadable = (error: unknown) =>
  new Error(`Failed to read local custom model settings: ${error instanceof Error ? error.message : error}`)

/** Every stored model with its provider's fields; keys as in the file. */
export function readStoredCustomModels(): WithApiKey<CustomModelConfig>[] {
  return flattenStoredCustomModelProviders(readStoredProviders())
}

/** One model with its key in the clear, or nothing when it is unknown. A key that cannot be opened counts as none.
 * Two providers may have used one model id: the one that the selection names wins. */
export async function readCustomModelSecret(
  id: string,
  selectionProviderId?: string,
): Promise<WithApiKey<CustomModelConfig> | undefined> {
  const wanted = sanitizeCustomModelId(id)
  const models = wanted ? readStoredCustomModels().filter((model) => model.id === wanted) : []
  const named = (model: CustomModelConfig) => customModelProviderId(model.providerId) === selectionProviderId
  const model = models.find(named) ?? models[0]
  if (!model?.apiKey) return model
  const key = await open(model.apiKey)
  return { ...model, apiKey: 'text' in key ? key.text : undefined }
}

export function flattenStoredCustomModelProviders(
  providers: StoredProvider[],
): WithApiKey<CustomModelConfig>[] {
  return providers.flatMap((provider) =>
    provider.models.map((model) => ({
      id: model.id,
      providerId: provider.id,
      providerLabel: provider.label,
      label: model.label,
      standardModelId: model.standardModelId,
      upstreamModel: model.upstreamModel,
      baseUrl: provider.baseUrl,
      wireApi: provider.wireApi,
      createdAt: model.createdAt,
      updatedAt: model.updatedAt,
      apiKey: provider.apiKey,
    })),
  )
}

export function parseStoredProviders(value: unknown): StoredProvider[] {
  const store = isFields(value) ? value : {}
  if (store.version === 2)
    return uniqueById((Array.isArray(store.providers) ? store.providers : []).map(normalizeProvider))
  const items = Array.isArray(value) ? value : Array.isArray(store.items) ? store.items : []
  return joinById(items.map(providerOfFlatItem))
}

function normalizeProvider(value: unknown): StoredProvider | undefined {
  if (!isFields(value)) return undefined
  const id = sanitizeCustomModelId(value.id)
  const baseUrl = normalizeCustomBaseUrl(textOf(value.baseUrl))
  if (!id || !baseUrl) return undefined
  const createdAt = timeOf(value.createdAt) ?? new Date().toISOString()
  const models = Array.isArray(value.models) ? value.models : []
  return {
    id,
    label: textOf(value.label) || 'Custom Provider',
    runtimeId: 'codex',
    baseUrl,
    wireApi: wireApiOf(value.wireApi) ?? 'responses',
    createdAt,
    updatedAt: timeOf(value.updatedAt) ?? createdAt,
    apiKey: textOf(value.apiKey) || undefined,
    models: uniqueById(models.map((model) => normalizeModel(model, createdAt))),
  }
}

function normalizeModel(value: unknown, providerCreatedAt: string): CustomProviderModel | undefined {
  const id = isFields(value) ? sanitizeCustomModelId(value.id) : ''
  if (!isFields(value) || !id) return undefined
  const standard = standardCustomModelById(textOf(value.standardModelId))
  const createdAt = timeOf(value.createdAt) ?? providerCreatedAt
  return {
    id,
    label: textOf(value.label) || standard.label,
    standardModelId: standard.id,
    upstreamModel: textOf(value.upstreamModel) || standard.defaultUpstreamModel,
    createdAt,
    updatedAt: timeOf(value.updatedAt) ?? createdAt,
  }
}

/** The older form had no providers: each model carried its own address and key. */
function providerOfFlatItem(value: unknown): StoredProvider | undefined {
  if (!isFields(value)) return undefined
  const standard = standardCustomModelById(textOf(value.standardModelId))
  return normalizeProvider({
    ...value,
    id: sanitizeCustomModelId(value.providerId) || value.id,
    label: textOf(value.providerLabel) || value.label,
    wireApi: wireApiOf(value.wireApi) ?? standard.wireApiDefault,
    models: [value],
  })
}

/** Items of one provider become its models; the first item's address and key count. */
function joinById(providers: (StoredProvider | undefined)[]): StoredProvider[] {
  const joined = new Map<string, StoredProvider>()
  for (const provider of providers) {
    if (!provider || provider.models.length === 0) continue
    const first = joined.get(provider.id)
    if (first) first.models = uniqueById([...first.models, ...provider.models])
    else joined.set(provider.id, provider)
  }
  return [...joined.values()]
}

function uniqueById<Item extends { id: string }>(items: (Item | undefined)[]): Item[] {
  const seen = new Map<string, Item>()
  for (const item of items) if (item && !seen.has(item.id)) seen.set(item.id, item)
  return [...seen.values()]
}

const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
const wireApiOf = (value: unknown): WireApi | undefined =>
  value === 'chat' || value === 'responses' ? value : undefined
const timeOf = (value: unknown): string | undefined =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : undefined
