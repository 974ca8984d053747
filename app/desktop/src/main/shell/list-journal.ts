import { open, readFile, stat } from 'node:fs/promises'
import { retryTransient } from './write-file.ts'

/** A list that grows for weeks is not written anew for each record. What changes lies beside its file for a while, one
 * line for each change. Whoever calls these has the file's turn. */

interface JournalEntry {
  /** The records from this place on are now `items`. */
  start: number
  items: unknown[]
}

export const journalPath = (path: string): string => `${path}.news`

/** How long the file is that the news belong to. Another one has taken them in, or comes from an older version that
 * does not know them. */
const sizeOf = async (path: string) => (await stat(path)).size

/** On disk when it answers. */
export async function appendToJournal(path: string, entry: JournalEntry): Promise<void> {
  const line = JSON.stringify({ size: await sizeOf(path), ...entry })
  const file = await retryTransient(() => open(journalPath(path), 'a'))
  try {
    // After a line that was cut off by a full disk or a sudden end begins a new one.
    await file.writeFile(`\n${line}`)
    await file.sync()
  } finally {
    await file.close()
  }
}

/** The very same value when there are no news of it. */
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
