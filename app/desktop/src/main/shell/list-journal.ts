import { open, readFile, stat } from 'node:fs/promises'
import { retryTransient } from './write-file.ts'

/** Reads and writes the journal of a stored list. A list can grow for weeks, so its whole file is not rewritten for
 * each new record. Changes are first appended to a journal next to the file, one line for each change. Call these
 * functions only within `inFileOrder` for the list's file. */

interface JournalEntry {
  /** Index in the list. The `items` replace all records from this index to the end of the list. */
  start: number
  items: unknown[]
}

export const journalPath = (path: string): string => `${path}.news`

/** Returns the size of the list's file. Each journal entry contains this size, to show which version of the file it
 * belongs to. After a merge, or after a write by an older application without journals, the size differs and the entry
 * is ignored. */
const sizeOf = async (path: string) => (await stat(path)).size

/** Appends a change to the journal. Resolves when the change is on disk. */
export async function appendToJournal(path: string, entry: JournalEntry): Promise<void> {
  const line = JSON.stringify({ size: await sizeOf(path), ...entry })
  const file = await retryTransient(() => open(journalPath(path), 'a'))
  try {
    // Begin with a line break: a full disk or a crash may have cut off the last line.
    await file.writeFile(`\n${line}`)
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Returns the list with the changes of the journal applied. Returns `value` itself if there are no changes. */
export async function applyJournal(path: string, value: unknown): Promise<unknown> {
  const text = await retryTransient(() => readFile(journalPath(path), 'utf8')).catch((error) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  if (!text || !Array.isArray(value)) return value
  const size = await sizeOf(path)
  return text
    .split('\n')
    .map(parseLine)
    .filter((entry) => entry?.size === size)
    .reduce<unknown[]>((list, entry) => [...list.slice(0, entry!.start), ...entry!.items], value)
}

function parseLine(line: string): (JournalEntry & { size: number }) | undefined {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}
