import type { ApiPage } from '@quillmere/domain/cloud-records'
import { HttpError } from './call.ts'
import type { Store, Stored } from './store.ts'

/** The sort key of a record in its list. Numbers sort ascending, strings (times and ids) descending. */
type SortKey = (number | string)[]

function compare(left: SortKey, right: SortKey): number {
  for (const [index, value] of left.entries()) {
    const other = right[index]!
    if (value === other) continue
    return typeof value === 'number' ? (value < (other as number) ? -1 : 1) : value > other ? -1 : 1
  }
  return 0
}

/** Returns a page of a list. The cursor contains the time and the sort key of the page's last record. While a client
 * loads a list, a changed record may move from a later page to one that the client has loaded already. So the next page
 * also contains such records. Set `still` for a list in which changed records never move: otherwise the client would
 * get them twice. */
export function pageOf<Item extends Stored>(
  store: Store,
  query: URLSearchParams,
  items: Item[],
  sortKey: (item: Item) => SortKey,
  still = false,
): ApiPage<Item> {
  const limit = Math.floor(Number(query.get('limit'))) || 50
  const cursor = readCursor(query.get('cursor'))
  const moved = (item: Item) => !still && item.made <= cursor!.time && item.changed > cursor!.time
  const rest = items
    .map((item) => ({ item, place: sortKey(item) }))
    .filter(({ item, place }) => !cursor || compare(place, cursor.place) > 0 || moved(item))
    .sort((left, right) => compare(left.place, right.place))
  const behind = cursor ? rest.findIndex(({ place }) => compare(place, cursor.place) > 0) : 0
  const end = (behind < 0 ? rest.length : behind) + Math.max(limit, 1)
  const time = store.stamp()
  return {
    items: rest.slice(0, end).map(({ item }) => item),
    nextCursor: end < rest.length ? writeCursor({ time, place: rest[end - 1]!.place }) : null,
  }
}

interface Cursor {
  time: number
  place: SortKey
}

const writeCursor = (cursor: Cursor) => Buffer.from(JSON.stringify(cursor)).toString('base64url')

function readCursor(text: string | null): Cursor | undefined {
  if (!text) return undefined
  try {
    const { time, place } = JSON.parse(Buffer.from(text, 'base64url').toString())
    if (typeof time === 'number' && Array.isArray(place)) return { time, place }
  } catch {}
  throw new HttpError(400, 'The list cannot be continued from there. Load it again.')
}

/** True if the search text is contained in one of the texts, or is the display number. */
export function matches(query: URLSearchParams, texts: (string | undefined)[], displayNo?: number): boolean {
  const wanted = query.get('q')?.trim().toLowerCase()
  if (!wanted) return true
  if (displayNo !== undefined && wanted.replace(/^#/, '') === String(displayNo)) return true
  return texts.some((text) => text?.toLowerCase().includes(wanted))
}
