/** Reads and writes each user's wiki records, such as chats. Each record is a small JSON file. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { normalizePathSegment, quillmereWikiRuntimePath } from '../shell/home.ts'
import { retryTransient, writeFileSafely } from '../shell/write-file.ts'

const userFolder = (userId: string) =>
  join(quillmereWikiRuntimePath(), 'users', normalizePathSegment(userId, 'anonymous'))

export const navigationPath = (userId: string): string => join(userFolder(userId), 'navigation.json')

export const chatSessionPath = (userId: string, projectId: string): string =>
  join(userFolder(userId), 'sessions', `${normalizePathSegment(projectId, 'project')}.json`)

/** Reads a record. Returns `undefined` if the file is missing or damaged. Throws if the file exists but cannot be read
 * at the moment: otherwise the next write would replace it. */
export async function readRecord(path: string): Promise<unknown> {
  const text = await retryTransient(() => readFile(path, 'utf8')).catch((error) => {
    if (error.code !== 'ENOENT') throw error
    return ''
  })
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Writes a record as it is at the time of the call. Several writes to the same file run one after another. */
export const writeRecord = (path: string, record: object): Promise<void> =>
  writeFileSafely(path, `${JSON.stringify(record)}\n`, { mode: 0o600 })
