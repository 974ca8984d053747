export interface ListRecord {
  id: string
  updatedAt?: string
}

/** Replaces current records with incoming ones of the same id, and appends the new ones. */
export function mergeItems<Item extends ListRecord>(
  current: readonly Item[],
  incoming: readonly Item[],
): Item[] {
  const merged = new Map(current.map((item) => [item.id, item]))
  for (const item of incoming) merged.set(item.id, item)
  return [...merged.values()]
}

/** Replaces the record at its position, or inserts a new one at the front. */
export const replaceOrAppend = <Item extends ListRecord>(items: readonly Item[], record: Item): Item[] =>
  items.some(({ id }) => id === record.id)
    ? items.map((item) => (item.id === record.id ? record : item))
    : [record, ...items]

export const withoutItem = <Item extends ListRecord>(items: readonly Item[], id: string): Item[] =>
  items.filter((item) => item.id !== id)

/** Returns `next` with the same objects for unchanged records, so that the screen does not render them again. */
export function reuseUnchanged<Item extends ListRecord>(current: Item[], next: Item[]): Item[] {
  const known = new Map(current.map((item) => [item.id, item]))
  const kept = next.map((item) => {
    const before = known.get(item.id)
    const isSame = before === item || (before && JSON.stringify(before) === JSON.stringify(item))
    return isSame ? before! : item
  })
  return kept.length === current.length && kept.every((item, index) => item === current[index])
    ? current
    : kept
}

/** Changed records by id, or `undefined` for a record that has left the list. */
export type RecentChanges<Item> = Map<string, Item | undefined>

/** Applies changes that a loaded page may not contain yet. If the page is the beginning of the whole list, changed
 * records that are missing from the page are appended. */
export function applyRecentChanges<Item extends ListRecord>(
  page: readonly Item[],
  changes: RecentChanges<Item>,
  isBeginning: boolean,
): Item[] {
  const changed = page.flatMap((item) => (changes.has(item.id) ? (changes.get(item.id) ?? []) : item))
  if (!isBeginning) return changed
  const listed = new Set(page.map(({ id }) => id))
  return [
    ...changed,
    ...[...changes.values()].filter((item) => item !== undefined && !listed.has(item.id)),
  ] as Item[]
}
