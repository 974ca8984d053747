import { isLocalProvider, type LocalProviderId } from '@quillmere/domain/agent-clients'
import type { AgentModelProviderId } from '@quillmere/domain/catalog'
import { isRecord } from '@quillmere/domain/checks'
import { agentModelProviderById } from './lookup.ts'

// Functions that read single fields of the cloud's responses about usage and prices. They replace an invalid value by
// a default.

type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {})

export const text = <Default>(value: unknown, fallback: Default): string | Default =>
  typeof value === 'string' && value ? value : fallback

export const trimmedText = <Default>(value: unknown, fallback: Default): string | Default =>
  text(typeof value === 'string' ? value.trim() : undefined, fallback)

export const finite = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null

/** Returns a count or an amount as a whole number of at least 0. */
export const normalizeNumber = (value: unknown): number => Math.max(0, Math.round(finite(value) ?? 0))

export const numberOrNull = (value: unknown): number | null =>
  value === null ? null : normalizeNumber(value)

export const normalizePrice = <Default>(value: unknown, fallback: Default): number | Default => {
  const price = finite(value)
  return price !== null && price >= 0 ? price : fallback
}

export const normalizeNullablePrice = (value: unknown): number | null => normalizePrice(value, null)

const PROVIDERS: Record<Exclude<AgentModelProviderId, LocalProviderId>, true> = {
  zevavaduvu: true,
  openrouter: true,
  skyhope: true,
  custom: true,
}
const isProvider = (value: unknown): value is AgentModelProviderId =>
  typeof value === 'string' && (Object.hasOwn(PROVIDERS, value) || isLocalProvider(value))

export const normalizeModelProvider = (value: unknown, fallbackModel: string): AgentModelProviderId =>
  isProvider(value) ? value : agentModelProviderById(fallbackModel)

/** Reads the rows of a response. Leaves out invalid rows, and those of local providers, which the cloud neither
 * counts nor bills. */
export const managedRows = <Row extends { provider: AgentModelProviderId }>(
  values: unknown[],
  read: (value: unknown) => Row | undefined,
): Row[] =>
  values
    .map(read)
    .filter((row) => row !== undefined)
    .filter(({ provider }) => !isLocalProvider(provider))
