import { randomUUID } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { open, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { createKeyedChain } from '@quillmere/domain/concurrency'
import { isAlive } from './alive.ts'
import { quillmereUnfinishedPath } from './home.ts'
import { endOnQuit } from './quit.ts'

const chain = createKeyedChain()

/** Does work on one file after the writes and other work asked for before. For the same file the work calls
 * `replaceFile`: `writeFileSafely` would wait for the work itself. The end of the application waits for it. */
export function inFileOrder<T>(path: string, work: () => Promise<T>): Promise<T> {
  const done = chain(resolve(path), work)
  const forget = endOnQuit({ end: async () => void (await done), force: () => {}, isPatient: true })
  done.then(forget, forget)
  return done
}

/** Replaces a file in one step: readers and a crash at any moment leave the old content or the new. Missing
 * folders are created. `mode` holds from the first byte. What nobody reads after a crash need not reach the disk at
 * once: that holds up every other program that writes to it. */
export const writeFileSafely = (
  path: string,
  content: string | Uint8Array,
  { mode = 0o666, outlivesCrash = true }: { mode?: number; outlivesCrash?: boolean } = {},
): Promise<void> => inFileOrder(path, () => replaceFile(path, content, mode, outlivesCrash))

/** Writes only what has changed: this stands in the way of every agent's turn, so it does not read in the background
 * either. The agent itself adds lines at the end of its settings; they may stay. */
export async function keepPrivateFile(path: string, text: string): Promise<void> {
  const current = existsSync(path) ? readFileSync(path, 'utf8') : ''
  if (!current.startsWith(text)) return writeFileSafely(path, text, { mode: 0o600 })
  if (statSync(path).mode & 0o077) chmodSync(path, 0o600)
}

/** Only for work that has its turn with the file. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode = 0o666,
  outlivesCrash = true,
): Promise<void> {
  const name = `${process.pid}.${randomUUID()}.tmp`
  // Nearly always they are there, and finding that out in the background takes longer.
  mkdirSync(dirname(path), { recursive: true })
  mkdirSync(quillmereUnfinishedPath(), { recursive: true })
  try {
    await writeBy(join(quillmereUnfinishedPath(), name), path, content, mode, outlivesCrash)
  } catch (error) {
    // The file lies on another disk than the home folder.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await writeBy(`${path}.${name}`, path, content, mode, outlivesCrash)
  }
}

async function writeBy(
  temporary: string,
  path: string,
  content: string | Uint8Array,
  mode: number,
  outlivesCrash: boolean,
) {
  try {
    const file = await retryTransient(() => open(temporary, 'wx', mode))
    try {
      await file.writeFile(content)
      if (outlivesCrash) await file.sync()
    } finally {
      await file.close()
    }
    await retryTransient(() => rename(temporary, path))
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    // Many of these end on the screen as they are.
    const { code = '' } = error as NodeJS.ErrnoException
    if (['ENOSPC', 'EDQUOT'].includes(code)) Object.assign(error as Error, { message: 'The disk is full.' })
    throw error
  }
}

/** Removes what an earlier run of the application was writing when it was killed: some of it holds tokens. */
export async function removeUnfinished(): Promise<void> {
  for (const name of await readdir(quillmereUnfinishedPath()).catch(() => []))
    if (!isAlive(Number.parseInt(name, 10)))
      await rm(join(quillmereUnfinishedPath(), name), { force: true }).catch(() => {})
}

// Windows answers EPERM and EACCES while a virus scanner or another reader holds the file.
const transientCodes = new Set(['EBUSY', 'EMFILE', 'ENFILE', 'EAGAIN'])
if (process.platform === 'win32') for (const code of ['EPERM', 'EACCES']) transientCodes.add(code)

/** Returns true if another program has a file open, so that Windows lets nobody replace or delete it. Renaming takes the
 * same right, and to its own name it changes nothing. A program that runs can be renamed, but not opened for writing. */
export const isOpenElsewhere = (path: string): Promise<boolean> =>
  retryTransient(async () => {
    await rename(path, path)
    const file = await open(path, 'r+').catch((error: NodeJS.ErrnoException) => {
      // Git can replace a read-only file.
      if (error.code === 'EBUSY') throw error
    })
    await file?.close()
  }).then(
    () => false,
    (error: NodeJS.ErrnoException) => transientCodes.has(error.code ?? ''),
  )

/** Tries a file operation again while it fails for a reason that goes away by itself: for about a second, or for twice
 * the longest pause. */
export async function retryTransient<T>(work: () => Promise<T>, maxPauseMs = 500): Promise<T> {
  for (let wait = 15; ; wait *= 2) {
    try {
      return await work()
    } catch (error) {
      if (wait > maxPauseMs || !transientCodes.has((error as NodeJS.ErrnoException).code ?? '')) throw error
      await pause(wait)
    }
  }
}
