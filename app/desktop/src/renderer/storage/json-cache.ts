import { getBridge } from '../lib/bridge.ts'

/** Reads one of the page's own files. The parser gets `null` for a missing file and decides which content to keep. If
 * it returns `null` or `undefined`, the fallback is used. */
export async function readLocalJson<T>(
  key: string,
  parser: (value: unknown) => T | null | undefined,
  fallback: T,
): Promise<T> {
  const bridge = getBridge()
  if (!bridge) return fallback
  return parser(await bridge.cache.readJson(key)) ?? fallback
}

/** Resolves to `false` if the value could not be written to disk. */
export const writeLocalJson = async (key: string, value: unknown): Promise<boolean> =>
  (await getBridge()?.cache.writeJson(key, value)) ?? false

/** Writes only the end of a list, from the first record that differs from the file. Writes the whole list if its file
 * is missing. */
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

/** Resolves to `false` if the file did not exist. */
export const deleteLocalJson = async (key: string): Promise<boolean> =>
  (await getBridge()?.cache.deleteJson(key)) ?? false

/** Returns the key of a file that belongs to one user. */
export const userLocalKey = (userId: string, ...parts: string[]): string =>
  ['users', userId || 'anonymous', ...parts].map(cacheSafe).join('/')

/** Replaces the characters that a segment of a key must not contain. */
export const cacheSafe = (value: string): string => value.replace(/[^A-Za-z0-9._=-]+/g, '_')
