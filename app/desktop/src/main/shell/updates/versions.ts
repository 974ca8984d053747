/** Manages the installed versions of the application. Each has its own folder, `versions/<version>`. The file
 * `current` names the version that the start script runs. So an update replaces no file that is in use, and takes
 * effect in one step or not at all. Several applications may run from one installation, such as those of both
 * environments. */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { mkdtemp, readdir, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isAlive } from '../alive.ts'
import { normalizeApiEnvironment } from '../api-config.ts'
import { appFolder } from '../app-info.ts'
import { writeFileSafely } from '../write-file.ts'

/** Returns the installation folder inside an unpacked release. On a Mac, it is inside the application bundle. */
export const installationIn = (packaged: string): string =>
  process.platform === 'darwin' ? join(packaged, 'Quillmere.app', 'Contents', 'Resources') : packaged

export const versionsFolder = () => dirname(appFolder())
const installation = () => dirname(versionsFolder())

/** Returns the file that names the current or the previous version. If `QUILLMERE_API_ENV` selects an environment, that
 * environment has its own files, so that updates of other environments do not change its version. Until these files
 * exist, the environment uses the version in `current`. */
function fileOf(which: 'current' | 'previous'): string {
  const environment = normalizeApiEnvironment(process.env.QUILLMERE_API_ENV)
  return join(installation(), environment ? `${which}-${environment}` : which)
}

/** Returns the folder of the version that the next start runs. */
export function currentVersionFolder(): string {
  const own = fileOf('current')
  const named = [own, join(installation(), 'current')].map(read)
  const version = named.find((name) => name && existsSync(join(versionsFolder(), name)))
  if (!version) throw new Error(`The installation in ${installation()} is not complete.`)
  // Store the version for this environment. Ignore a failure: users who cannot write here cannot install updates
  // either.
  if (version !== named[0]) attempt(() => writeFileSync(own, `${version}\n`))
  return join(versionsFolder(), version)
}

/** Makes the next start run this version. Stores the running version as the previous one, in case the new one does not
 * start. */
export async function makeCurrent(version: string): Promise<void> {
  await writeFileSafely(fileOf('previous'), `${basename(appFolder())}\n`)
  await writeFileSafely(fileOf('current'), `${version}\n`)
}

const openedMark = 'has-opened'

/** Records that this version has shown its window on this machine. */
export const markAsOpened = (): void => void attempt(() => writeFileSync(join(appFolder(), openedMark), ''))

/** Makes the previous version current again if the current one has never shown its window on this machine. Called
 * when the application has failed to start. Resolves to the name of the previous version, or to `undefined` if nothing
 * was changed. */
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

/** Marks a version as in use while this process runs. Otherwise `removeUnused` could delete that version after an
 * update. */
export function markAsUsed(folder = appFolder()): void {
  const mark = join(folder, `used-by-${process.pid}`)
  attempt(() => writeFileSync(mark, ''))
  process.on('exit', () => attempt(() => rmSync(mark, { force: true })))
}

/** Creates a folder for a download. It is next to the installed versions, so that the new version can be moved there by
 * renaming it. */
export const incomingFolder = (): Promise<string> =>
  mkdtemp(join(versionsFolder(), `incoming-${process.pid}-`))

/** Deletes versions that are neither current nor previous in any environment and that no process uses. Also deletes
 * what interrupted downloads and deletions have left. */
export async function removeUnused(): Promise<void> {
  const names = (await readdir(installation())).filter((name) => /^(current|previous)(-[a-z]+)?$/.test(name))
  const current = await Promise.all(names.map((name) => readFile(join(installation(), name), 'utf8')))
  const kept = new Set(current.map((version) => version.trim()))
  for (const entry of await readdir(versionsFolder(), { withFileTypes: true })) {
    // Skip files that file managers create here, such as `.DS_Store`.
    if (!entry.isDirectory()) continue
    const { name } = entry
    const folder = join(versionsFolder(), name)
    if (kept.has(name) || usersOf(name, folder).some(isAlive)) continue
    // Rename the folder first: a partly deleted version must not be taken for a complete one.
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
