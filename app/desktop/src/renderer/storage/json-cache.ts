import { getBridge } from '../lib/bridge.ts'

/** Reads one of the page's own files. The parser gets null for a missing file, and decides what of the content
 * is worth keeping: when it answers nothing, the fallback holds. */
export async function readLocalJson<T>(
  key: string,
  parser: (value: unknown) => T | null | undefined,
  fallback: T,
): Promise<T> {
  const bridge = getBridge()
  if (!bridge) return fallback
  return parser(await bridge.cache.readJson(key)) ?? fallback
}

/** False when the value is not on disk. */
export const writeLocalJson = async (key: string, value: unknown): Promise<boolean> =>
  (await getBridge()?.cache.writeJson(key, value)) ?? false

/** Writes a list from the first record on that is not the one which the file holds there. */
export async function writeLocalList(
  key: string,
  list: readonly unknown[],
  onDisk: unknown,
): Promise<boolean> {
  const held = Array.isArray(onDisk) ? onDisk : []
  const index = list.findIndex((item, index) => item !== held[index])
  const start = index < 0 ? list.length : index
  const goesOn = start > 0 && (await getBridge()?.cache.writeListEnd(key, start, list.slice(start)))
  return goesOn || writeLocalJson(key, list)
}

/** False when there was no such file. */
export const deleteLocalJson = async (key: string): Promise<boolean> =>
  (await getBridge()?.cache.deleteJson(key)) ?? false

/** The key of a file that belongs to one user. */
export const userLocalKey = (userId: string, ...parts: string[]): string =>
  ['users', userId || 'anonymous', ...parts].map(cacheSafe).join('/')

/** Makes a text fit for one segment of a key. */
export const cacheSafe = (value: string): string => value.replace(/[^A-Za-z0-9._=-]+/g, '_')
