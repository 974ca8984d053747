/** The wiki's records of each user, one small JSON file each. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { normalizePathSegment, quillmereWikiRuntimePath } from '../shell/home.ts'
import { retryTransient, writeFileSafely } from '../shell/write-file.ts'

const userFolder = (userId: string) =>
  join(quillmereWikiRuntimePath(), 'users', normalizePathSegment(userId, 'anonymous'))

export const navigationPath = (userId: string): string => join(userFolder(userId), 'navigation.json')

export const chatSessionPath = (userId: string, projectId: string): string =>
  join(userFolder(userId), 'sessions', `${normalizePathSegment(projectId, 'project')}.json`)

/** Nothing for a missing or damaged file. Fails for one that cannot be read now: the next write would replace it. */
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

/** Writes of one file follow each other, each with the record as it was when it was asked for. */
export const writeRecord = (path: string, record: object): Promise<void> =>
  writeFileSafely(path, `${JSON.stringify(record)}\n`, { mode: 0o600 })
