/** An installed application keeps each version in a folder of its own, `versions/<version>`, and the file `current`
 * names the one that its start script runs. So an update replaces no file that is in use, and takes effect in one
 * step or not at all. Several applications may run from one installation, such as those of both environments. */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { mkdtemp, readdir, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isAlive } from '../alive.ts'
import { normalizeApiEnvironment } from '../api-config.ts'
import { appFolder } from '../app-info.ts'
import { writeFileSafely } from '../write-file.ts'

/** Where the installation lies in what is packaged. On a Mac that is a folder which looks like a program. */
export const installationIn = (packaged: string): string =>
  process.platform === 'darwin' ? join(packaged, 'Quillmere.app', 'Contents', 'Resources') : packaged

export const versionsFolder = () => dirname(appFolder())
const installation = () => dirname(versionsFolder())

/** An environment that was asked for by its variable has a version of its own, so that no update of another one
 * moves it. It begins with the version that the start script runs. */
function fileOf(which: 'current' | 'previous'): string {
  const asked = normalizeApiEnvironment(process.env.QUILLMERE_API_ENV)
  return join(installation(), asked ? `${which}-${asked}` : which)
}

/** The folder of the version that the next start runs. */
export function currentVersionFolder(): string {
  const own = fileOf('current')
  const named = [own, join(installation(), 'current')].map(read)
  const version = named.find((name) => name && existsSync(join(versionsFolder(), name)))
  if (!version) throw new Error(`The installation in ${installation()} is not complete.`)
  // An installation that only its owner may change cannot be updated by others either.
  if (version !== named[0]) attempt(() => writeFileSync(own, `${version}\n`))
  return join(versionsFolder(), version)
}

/** The one that runs now stays, for the case that the new one does not start. */
export async function makeCurrent(version: string): Promise<void> {
  await writeFileSafely(fileOf('previous'), `${basename(appFolder())}\n`)
  await writeFileSafely(fileOf('current'), `${version}\n`)
}

const openedMark = 'has-opened'

/** This version has shown its window on this machine. */
export const markAsOpened = (): void => void attempt(() => writeFileSync(join(appFolder(), openedMark), ''))

/** Makes the version before the current one again, unless the current one was open here before. Returns its name. */
export async function rollBack(): Promise<string | undefined> {
  const previous = read(fileOf('previous'))
  const folder = currentVersionFolder()
  if (!previous || previous === basename(folder) || existsSync(join(folder, openedMark))) return undefined
  if (!existsSync(join(versionsFolder(), previous))) return undefined
  return writeFileSafely(fileOf('current'), `${previous}\n`).then(
    () => previous,
    () => undefined,
  )
}

/** Keeps a version while this process runs, whatever the environments name meanwhile. */
export function markAsUsed(folder = appFolder()): void {
  const mark = join(folder, `used-by-${process.pid}`)
  attempt(() => writeFileSync(mark, ''))
  process.on('exit', () => attempt(() => rmSync(mark, { force: true })))
}

/** A folder for the files of a download, beside the versions that it may become one of. */
export const incomingFolder = (): Promise<string> =>
  mkdtemp(join(versionsFolder(), `incoming-${process.pid}-`))

/** Removes what no environment names and no process uses: older versions, and what was left by a download or a removal
 * that was cut off. */
export async function removeUnused(): Promise<void> {
  const names = (await readdir(installation())).filter((name) => /^(current|previous)(-[a-z]+)?$/.test(name))
  const current = await Promise.all(names.map((name) => readFile(join(installation(), name), 'utf8')))
  const kept = new Set(current.map((version) => version.trim()))
  for (const entry of await readdir(versionsFolder(), { withFileTypes: true })) {
    // File managers lay their own files beside the versions.
    if (!entry.isDirectory()) continue
    const { name } = entry
    const folder = join(versionsFolder(), name)
    if (kept.has(name) || usersOf(name, folder).some(isAlive)) continue
    // Under another name first: half a version must not be taken for a whole one.
    const removed = join(versionsFolder(), `removed-${name.replace(/^removed-/, '')}`)
    await rename(folder, removed)
      .then(() => rm(removed, { recursive: true, force: true }))
      .catch(() => {})
  }
}

function usersOf(name: string, folder: string): number[] {
  const marks = name.startsWith('incoming-') ? [name] : readdirSync(folder)
  return marks.map((mark) => Number(/^(?:incoming|used-by)-(\d+)/.exec(mark)?.[1])).filter(Boolean)
}

const read = (path: string) => attempt(() => readFileSync(path, 'utf8').trim())

function attempt<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}
