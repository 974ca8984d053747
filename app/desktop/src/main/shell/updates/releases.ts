import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { basename, dirname, join } from 'node:path'
import { Transform } from 'node:stream'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { buildSettings } from '@quillmere/domain/build-settings'
import { systemPrograms } from '../../../host/system-programs.ts'
import { send } from '../../network/send.ts'
import { getApiRuntimeConfig } from '../api-config.ts'
import { appInfo } from '../app-info.ts'
import { retryTransient } from '../write-file.ts'
import { binaryReleaseBaseUrl, feedEntryName, type Release, readFeedEntry } from './feed.ts'
import { incomingFolder, installationIn, makeCurrent, markAsUsed, versionsFolder } from './versions.ts'

/** Exit code that tells the start script to start the application again. */
export const restartCode = 75

export const feedKey = () => buildSettings.feedPublicKey || appInfo().feedPublicKey

const feedFolder = () =>
  binaryReleaseBaseUrl(getApiRuntimeConfig().environment, process.platform === 'win32' ? 'windows' : 'macos')

const maxHops = 5
const idleTimeoutMs = 60_000
/** Maximum pause between attempts to move the new version to its folder. Virus scanners read all new programs and lock
 * them meanwhile. */
const scanMs = 16_000

async function request(name: string, signal?: AbortSignal): Promise<IncomingMessage> {
  const headers = { 'X-Quillmere-Client-Version': appInfo().version }
  let url = `${feedFolder()}/${name}`
  for (let hop = 1; ; hop++) {
    const response = await send(url, { headers, signal, idleTimeoutMs }).catch((error: Error) => {
      throw new Error(`The update feed cannot be reached: ${error.message}`)
    })
    const { statusCode = 0 } = response
    if (statusCode === 200) return response
    response.destroy()
    const { location } = response.headers
    if (!location || hop === maxHops) throw new Error(`The update feed answered ${statusCode} for ${name}.`)
    url = new URL(location, url).href
  }
}

export async function fetchRelease(): Promise<Release> {
  const key = feedKey()
  if (!key) throw new Error('This build names no key to check updates with.')
  const response = await request(feedEntryName(), AbortSignal.timeout(30_000))
  return readFeedEntry(await text(response), key)
}

/** Downloads a release and compares its checksum with the signed one. Resolves to the path of the archive. */
export async function downloadRelease(
  { file, size, sha512 }: Release,
  onProgress: (percent: number) => void,
): Promise<string> {
  // Download to the folder of the installed versions. If that is read-only, the update fails before the download, not
  // after it.
  const folder = await incomingFolder()
  try {
    const content = await request(file)
    const hash = createHash('sha512')
    let received = 0
    const check = new Transform({
      transform(chunk: Buffer, _, done) {
        hash.update(chunk)
        received += chunk.length
        onProgress((received / size) * 100)
        done(received > size ? new Error('The update is larger than announced.') : null, chunk)
      },
    })
    const archive = join(folder, 'archive.tar.gz')
    await pipeline(content, check, createWriteStream(archive))
    if (hash.digest('hex') !== sha512.toLowerCase())
      throw new Error('The downloaded update is damaged: its checksum is wrong.')
    return archive
  } catch (error) {
    await removeIncoming(folder)
    throw error
  }
}

/** Installs the new version next to the running one. The next start runs the new version. */
export async function installRelease({ version }: Release, archive: string): Promise<void> {
  const folder = dirname(archive)
  try {
    await unpack(archive)
    const [top] = (await readdir(folder)).filter((name) => name !== basename(archive))
    const unpackedVersion = join(installationIn(join(folder, top ?? '')), 'versions', version)
    await assertRuns(join(unpackedVersion, basename(process.execPath)))
    const target = join(versionsFolder(), version)
    // Mark both folders as used: if another instance of the application starts now, it deletes all versions that are
    // neither current nor in use.
    for (const version of [unpackedVersion, target]) markAsUsed(version)
    // Keep the folder if it exists: another instance of the application, such as that of the other environment, may
    // have installed this version already and be using it.
    if (!existsSync(target)) await retryTransient(() => rename(unpackedVersion, target), scanMs)
    await makeCurrent(version)
  } finally {
    await removeIncoming(folder)
  }
}

async function unpack(archive: string): Promise<void> {
  // Use relative names, because some builds of tar take the "C:" of an absolute path for a host name.
  const args = ['-xzf', basename(archive)]
  await promisify(execFile)(systemPrograms.tar, args, { cwd: dirname(archive) }).catch(({ stderr }) => {
    // tar prints an error for each file, in the user's language. Show only the first one.
    const [first] = stderr.split('\n')
    throw new Error(`The update could not be unpacked. Is there enough room on the disk? ${first}`)
  })
}

/** Throws if the Node program of the new version does not run on this machine. The start script uses that program, so
 * the application could no longer start. */
async function assertRuns(node: string): Promise<void> {
  await promisify(execFile)(node, ['--version']).catch(() => {
    throw new Error('The update does not run on this machine. This version stays.')
  })
}

/** Deletes the folder of a download. If that fails, `removeUnused` deletes it at a later start. */
const removeIncoming = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {})
