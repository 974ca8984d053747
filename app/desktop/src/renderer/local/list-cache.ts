import { readLocalJson, writeLocalJson } from './json-cache.ts'

/** The first pages of a cloud list as they were last seen, to be shown until the service has answered. */
export interface ListCacheEntry<Item> {
  /** The search text that the list was loaded with. */
  query: string
  items: Item[]
  nextCursor: string | null
  fetchedAt: string
}

/** Nothing without an entry that can be used. */
export const readListCache = <Item extends { id: string }>(
  key: string,
): Promise<ListCacheEntry<Item> | null> => readLocalJson(key, parseListCache<Item>, null)

export const writeListCache = <Item>(
  key: string,
  entry: Omit<ListCacheEntry<Item>, 'fetchedAt'>,
): Promise<boolean> => writeLocalJson(key, { ...entry, fetchedAt: new Date().toISOString() })

/** The file name of a list, or of one search in it. */
export const listFileName = (list: string, query: string): string =>
  query ? `${list}.search-${query}.json` : `${list}.json`

function parseListCache<Item extends { id: string }>(stored: unknown): ListCacheEntry<Item> | null {
  const { items, query, nextCursor, fetchedAt } = (stored ?? {}) as Record<string, unknown>
  if (!Array.isArray(items)) return null
  return {
    query: textOr(query, ''),
    items: items.filter((item) => typeof item?.id === 'string'),
    nextCursor: textOr(nextCursor, null),
    fetchedAt: textOr(fetchedAt, ''),
  }
}

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)
