import { readFile, rename, rm, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { quillmereCachePath } from './home.ts'
import { addListNews, listNewsPath, withListNews } from './list-news.ts'
import { logMainEvent } from './log.ts'
import { mustEnd } from './quit.ts'
import { inFileOrder, replaceFile, retryPassing } from './write-file.ts'

/** The page's JSON documents, one file each. Reads, writes and deletes of one document keep their order. */

/** How long the news of a list lie beside its file. */
const LIST_NEWS_MS = 10_000
/** By the files that they will go into. */
const newsTimers = new Map<string, NodeJS.Timeout>()
mustEnd({
  end: async () => void (await Promise.all([...newsTimers.keys()].map(takeInNews))),
  force() {},
})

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
    let value: unknown
    try {
      value = JSON.parse(text)
    } catch {
      log(false)
      await setAside(cachePath)
      return null
    }
    const whole = await withListNews(cachePath, value)
    // An earlier run has left them.
    if (whole !== value) takeInNewsSoon(cachePath)
    log(true)
    return whole
  })
}

/** Keeps a damaged document for whoever wants to repair it. */
async function setAside(cachePath: string): Promise<void> {
  const keptAs = `${cachePath}.damaged-${Date.now()}`
  await retryPassing(() => rename(cachePath, keptAs))
  logMainEvent('warn', 'cache.local', 'damaged_json_set_aside', { cachePath, keptAs })
}

export const writeJson = (key: unknown, value: unknown): Promise<boolean> =>
  write(key, async (cachePath) => {
    const text = `${JSON.stringify(value ?? null)}\n`
    await inFileOrder(cachePath, async () => {
      await replaceFile(cachePath, text)
      await rm(listNewsPath(cachePath), { force: true })
    })
  })

/** Writes a list of which only the end has changed: `items` are all from the place `start` on. */
export const writeListEnd = (key: unknown, start: number, items: unknown[]): Promise<boolean> =>
  write(key, async (cachePath) => {
    await inFileOrder(cachePath, () => addListNews(cachePath, { start, items }))
    takeInNewsSoon(cachePath)
  })

async function write(key: unknown, work: (cachePath: string) => Promise<void>): Promise<boolean> {
  const cachePath = resolveCacheFilePath(key)
  if (!cachePath) return false
  try {
    await work(cachePath)
    logMainEvent('debug', 'cache.local', 'write_json_finished', { key, cachePath, ok: true })
    return true
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'Unable to write cache file.'
    logMainEvent('warn', 'cache.local', 'write_json_finished', { key, cachePath, ok: false, message })
    return false
  }
}

function takeInNewsSoon(cachePath: string): void {
  if (!newsTimers.has(cachePath))
    newsTimers.set(
      cachePath,
      setTimeout(() => takeInNews(cachePath), LIST_NEWS_MS),
    )
}

function forgetNews(cachePath: string): void {
  clearTimeout(newsTimers.get(cachePath))
  newsTimers.delete(cachePath)
}

/** Makes the file whole again. A sudden end on the way leaves news that are in it already, and do no harm. */
async function takeInNews(cachePath: string): Promise<void> {
  forgetNews(cachePath)
  await inFileOrder(cachePath, async () => {
    const value = JSON.parse(await readFile(cachePath, 'utf8'))
    const whole = await withListNews(cachePath, value)
    if (whole !== value) await replaceFile(cachePath, `${JSON.stringify(whole)}\n`)
    await rm(listNewsPath(cachePath), { force: true })
  }).catch(({ message }) =>
    logMainEvent('warn', 'cache.local', 'take_in_news_failed', { cachePath, message }),
  )
}

export async function deleteJson(key: unknown): Promise<boolean> {
  const cachePath = resolveCacheFilePath(key)
  if (!cachePath) return false
  forgetNews(cachePath)
  const ok = await inFileOrder(cachePath, async () => {
    await retryPassing(() => unlink(cachePath))
    await rm(listNewsPath(cachePath), { force: true })
  }).then(
    () => true,
    () => false,
  )
  logMainEvent('debug', 'cache.local', 'delete_json_finished', { key, cachePath, ok })
  return ok
}
