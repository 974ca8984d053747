export interface ListRecord {
  id: string
  updatedAt?: string
}

/** The current records in their places, each replaced by the incoming one of the same id; then the new ones. */
export function mergeItems<Item extends ListRecord>(
  current: readonly Item[],
  incoming: readonly Item[],
): Item[] {
  const merged = new Map(current.map((item) => [item.id, item]))
  for (const item of incoming) merged.set(item.id, item)
  return [...merged.values()]
}

/** Replaces the record in its place, or puts a new one in front. */
export const replaceOrAppend = <Item extends ListRecord>(items: readonly Item[], record: Item): Item[] =>
  items.some(({ id }) => id === record.id)
    ? items.map((item) => (item.id === record.id ? record : item))
    : [record, ...items]

export const withoutItem = <Item extends ListRecord>(items: readonly Item[], id: string): Item[] =>
  items.filter((item) => item.id !== id)

/** What has not changed stays the same object, so that nothing on the screen is built anew for it. */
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

/** By record; nothing for one that has left the list. */
export type RecentChanges<Item> = Map<string, Item | undefined>

/** A page as it is after changes that it may not have in it yet. Where the page is the whole beginning of the list, the
 * changed records that it lacks follow. */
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
