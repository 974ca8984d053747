import { getBridge } from '../lib/bridge.ts'

/** Reads a JSON file that the page has written. `parser` checks the content, which is `null` if the file does not
 * exist. If `parser` returns `null` or `undefined`, the result is `fallback`. */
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

/** Saves a list that mostly grows at its end. Writes only the part from the first record that has changed, because
 * conversations can be long. If the file does not exist, writes the whole list. */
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

/** Returns the key of a file with data of one user. Each user has a folder of their own. */
export const userLocalKey = (userId: string, ...parts: string[]): string =>
  ['users', userId || 'anonymous', ...parts].map(cacheSafe).join('/')

/** Replaces the characters that are not allowed in a part of a key. */
export const cacheSafe = (value: string): string => value.replace(/[^A-Za-z0-9._=-]+/g, '_')
