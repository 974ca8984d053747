/** Parses the custom providers of the user from a file, in any format that the file ever had. */
import { isRecord } from '@quillmere/domain/checks'
import {
  type CustomModelProvider,
  type CustomProviderModel,
  normalizeCustomBaseUrl,
  standardCustomModelById,
  type WireApi,
  type WithApiKey,
} from '@quillmere/domain/custom-models'
import { pathSegment } from '@quillmere/domain/path-segment'

/** A provider as the file has it: `apiKey` is sealed, or plain in an older file. */
export type StoredProvider = WithApiKey<CustomModelProvider>
type Fields = Record<string, unknown>

/** Returns an ID that can also name a folder, or an empty string if the ID isn't usable. */
export const sanitizeCustomModelId = (id: unknown): string =>
  pathSegment(id, { others: '=', max: 120, fallback: '' })

export function parseStoredProviders(value: unknown): StoredProvider[] {
  const store = isRecord(value) ? value : {}
  if (store.version === 2) return uniqueById(listOf(store.providers).map(normalizeProvider))
  return joinProviders(listOf(Array.isArray(value) ? value : store.items).map(providerOfFlatItem))
}

/** Returns undefined if the ID or the base URL is missing. */
function normalizeProvider(value: unknown): StoredProvider | undefined {
  if (!isRecord(value)) return undefined
  const id = sanitizeCustomModelId(value.id)
  const baseUrl = normalizeCustomBaseUrl(textOf(value.baseUrl))
  if (!id || !baseUrl) return undefined
  const createdAt = timeOf(value.createdAt) ?? new Date().toISOString()
  return {
    id,
    label: textOf(value.label) || 'Custom Provider',
    runtimeId: 'codex',
    baseUrl,
    wireApi: wireApiOf(value.wireApi) ?? 'responses',
    createdAt,
    updatedAt: timeOf(value.updatedAt) ?? createdAt,
    apiKey: textOf(value.apiKey) || undefined,
    models: uniqueById(listOf(value.models).map((model) => normalizeModel(model, createdAt))),
  }
}

function normalizeModel(value: unknown, providerCreatedAt: string): CustomProviderModel | undefined {
  const id = isRecord(value) ? sanitizeCustomModelId(value.id) : ''
  if (!isRecord(value) || !id) return undefined
  const createdAt = timeOf(value.createdAt) ?? providerCreatedAt
  return {
    id,
    ...modelNames(value),
    createdAt,
    updatedAt: timeOf(value.updatedAt) ?? createdAt,
  }
}

/** Returns the names of a model. Missing ones are taken from the template. */
export function modelNames(
  value: Fields,
): Pick<CustomProviderModel, 'label' | 'standardModelId' | 'upstreamModel'> {
  const standard = standardCustomModelById(textOf(value.standardModelId))
  return {
    label: textOf(value.label) || standard.label,
    standardModelId: standard.id,
    upstreamModel: textOf(value.upstreamModel) || standard.defaultUpstreamModel,
  }
}

// The older format had no providers: each model had its own base URL and key.

function providerOfFlatItem(value: unknown): StoredProvider | undefined {
  if (!isRecord(value)) return undefined
  const provider = normalizeProvider({
    ...value,
    id: sanitizeCustomModelId(value.providerId) || value.id,
    label: textOf(value.providerLabel) || value.label,
    wireApi:
      wireApiOf(value.wireApi) ?? standardCustomModelById(textOf(value.standardModelId)).wireApiDefault,
    models: [value],
  })
  return provider?.models.length ? provider : undefined
}

/** Merges all items of a provider into one, with their models. Base URL and key come from the same item, the first
 * that has a key. Otherwise a key could be sent to a URL that it doesn't belong to. */
function joinProviders(items: (StoredProvider | undefined)[]): StoredProvider[] {
  const joined = new Map<string, StoredProvider>()
  for (const item of items) {
    if (!item) continue
    const known = joined.get(item.id)
    const leading = known?.apiKey || !item.apiKey ? (known ?? item) : item
    joined.set(item.id, { ...leading, models: uniqueById([...(known?.models ?? []), ...item.models]) })
  }
  return [...joined.values()]
}

/** Returns the first item of each ID. */
function uniqueById<Item extends { id: string }>(items: (Item | undefined)[]): Item[] {
  const seen = new Map<string, Item>()
  for (const item of items) if (item && !seen.has(item.id)) seen.set(item.id, item)
  return [...seen.values()]
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
export const wireApiOf = (value: unknown): WireApi | undefined =>
  value === 'chat' || value === 'responses' ? value : undefined
const timeOf = (value: unknown): string | undefined =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : undefined
