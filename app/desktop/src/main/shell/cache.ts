import { readFile, rename, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereCachePath } from './home.ts'
import { logMainEvent } from './log.ts'
import { inFileOrder, retryPassing, writeFileSafely } from './write-file.ts'

/** The page's JSON documents, one file each. Reads, writes and deletes of one document keep their order. */

/** The file of a key such as "users/u1/tasks.json", or "" for a key that names none. */
export function resolveCacheFilePath(key: unknown): string {
  if (typeof key !== 'string') return ''
  const segments = key
    .split('/')
    .map((segment) => segment.trim())
    .filter(Boolean)
  const accepted = segments.every(
    (segment) => segment !== '.' && segment !== '..' && /^[A-Za-z0-9._=-]+$/.test(segment),
  )
  return segments.length > 0 && accepted ? join(quillmereCachePath(), ...segments) : ''
}

const absent = new Set(['ENOENT', 'ENOTDIR', 'EISDIR', 'ENAMETOOLONG'])

/** Null means that there is no document. A file that is there and cannot be read is an error: the page would
 * take null for "empty" and write over it. */
export async function readJson(key: unknown): Promise<unknown> {
  const cachePath = resolveCacheFilePath(key)
  if (!cachePath) return null
  const log = (ok: boolean) =>
    logMainEvent('debug', 'cache.local', 'read_json_finished', { key, cachePath, ok })
  return inFileOrder(cachePath, async () => {
    let text: string
    try {
      text = await retryPassing(() => readFile(cachePath, 'utf8'))
    } catch (error) {
      log(false)
      if (absent.has((error as NodeJS.ErrnoException).code ?? '')) return null
      throw error
    }
    try {
      const value: unknown = JSON.parse(text)
      log(true)
      return value
    } catch {
      log(false)
      await setAside(cachePath)
      return null
    }
  })
}

/** Keeps a damaged document for whoever wants to repair it. */
async function setAside(cachePath: string): Promise<void> {
  const keptAs = `${cachePath}.damaged-${Date.now()}`
  await retryPassing(() => rename(cachePath, keptAs))
  logMainEvent('warn', 'cache.local', 'damaged_json_set_aside', { cachePath, keptAs })
}

export async function writeJson(key: unknown, value: unknown): Promise<boolean> {
  const cachePath = resolveCacheFilePath(key)
  if (!cachePath) return false
  try {
    await writeFileSafely(cachePath, `${JSON.stringify(value ?? null)}\n`)
    logMainEvent('debug', 'cache.local', 'write_json_finished', { key, cachePath, ok: true })
    return true
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'Unable to write cache file.'
    logMainEvent('warn', 'cache.local', 'write_json_finished', { key, cachePath, ok: false, message })
    return false
  }
}

export async function deleteJson(key: unknown): Promise<boolean> {
  const cachePath = resolveCacheFilePath(key)
  if (!cachePath) return false
  const ok = await inFileOrder(cachePath, () => retryPassing(() => unlink(cachePath))).then(
    () => true,
    () => false,
  )
  logMainEvent('debug', 'cache.local', 'delete_json_finished', { key, cachePath, ok })
  return ok
}
