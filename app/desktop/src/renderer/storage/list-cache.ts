import { readLocalJson, writeLocalJson } from './json-cache.ts'

/** A list from the cloud as it was last loaded. It is shown until the cloud has responded. */
interface ListCacheEntry<Item> {
  /** The search text for which the list was loaded. */
  query: string
  items: Item[]
  nextCursor: string | null
  fetchedAt: string
}

/** Reads a cached list. Resolves to `null` if nothing is cached for this search text. The text must be compared,
 * because two searches can have the same file: special characters are replaced in file names. */
export const readListCache = <Item extends { id: string }>(
  key: string,
  query: string,
  blank?: Item,
): Promise<ListCacheEntry<Item> | null> =>
  readLocalJson(key, (stored) => parseListCache(stored, query, blank), null)

export const writeListCache = <Item>(
  key: string,
  entry: Omit<ListCacheEntry<Item>, 'fetchedAt'>,
): Promise<boolean> => writeLocalJson(key, { ...entry, fetchedAt: new Date().toISOString() })

/** Returns the name of the file in which a list is cached. The results of each search have a file of their own. */
export const listFileName = (list: string, query: string): string =>
  query ? `${list}.search-${query}.json` : `${list}.json`

function parseListCache<Item extends { id: string }>(
  stored: unknown,
  query: string,
  blank?: Item,
): ListCacheEntry<Item> | null {
  const entry = (stored ?? {}) as Record<string, unknown>
  if (!Array.isArray(entry.items) || textOr(entry.query, '') !== query) return null
  return {
    query,
    items: entry.items
      .filter((item) => item?.id && typeof item.id === 'string')
      .map((item) => fillIn(item, blank)),
    nextCursor: textOr(entry.nextCursor, null),
    fetchedAt: textOr(entry.fetchedAt, ''),
  }
}

/** Replaces fields that are missing or have the wrong type with those of `blank`. */
function fillIn<Item extends object>(kept: Item, blank = {} as Item): Item {
  const record = { ...blank, ...kept }
  for (const name of Object.keys(blank) as (keyof Item)[])
    if (kindOf(record[name]) !== kindOf(blank[name])) record[name] = blank[name]
  return record
}

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : value === null ? 'null' : typeof value)

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)
