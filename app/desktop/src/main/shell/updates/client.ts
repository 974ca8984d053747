import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { buildSettings } from '@quillmere/domain/build-settings'
import { systemPrograms } from '../../../host/system-programs.ts'
import { getApiRuntimeConfig } from '../api-config.ts'
import { appInfo } from '../app-info.ts'
import { binaryReleaseBaseUrl, feedEntryName, type Release, readFeedEntry } from './feed.ts'
import { incomingFolder, makeCurrent, markAsUsed, versionsFolder } from './versions.ts'

/** The start script starts the application again when it ends with this code. */
export const restartCode = 75

export const feedKey = () => buildSettings.feedPublicKey || appInfo().feedPublicKey

const feedFolder = () =>
  binaryReleaseBaseUrl(getApiRuntimeConfig().environment, process.platform === 'win32' ? 'windows' : 'macos')

async function request(name: string, signal?: AbortSignal): Promise<Response> {
  const response = await fetch(`${feedFolder()}/${name}`, {
    headers: { 'X-Quillmere-Client-Version': appInfo().version },
    signal,
  }).catch((error: Error) => {
    // What went wrong stands in the cause; the message only says "fetch failed".
    const { message } = error.cause instanceof Error ? error.cause : error
    throw new Error(`The update feed cannot be reached: ${message}`)
  })
  if (!response.ok) throw new Error(`The update feed answered ${response.status} for ${name}.`)
  return response
}

export async function fetchRelease(): Promise<Release> {
  const key = feedKey()
  if (!key) throw new Error('This build names no key to check updates with.')
  const response = await request(feedEntryName(), AbortSignal.timeout(30_000))
  return readFeedEntry(await response.text(), key)
}

/** Answers the path of the archive, whose content is the one that was signed. */
export async function downloadRelease(
  { file, size, sha512 }: Release,
  onProgress: (percent: number) => void,
): Promise<string> {
  // Beside the installed versions: a folder that cannot be written shows before the download, not after it.
  const folder = await incomingFolder()
  try {
    const { body } = await request(file)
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
    await pipeline(Readable.fromWeb(body! as never), check, createWriteStream(archive))
    if (hash.digest('hex') !== sha512.toLowerCase())
      throw new Error('The downloaded update is damaged: its checksum is wrong.')
    return archive
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

/** Lays the new version beside this one; the next start runs it. */
export async function installRelease({ version }: Release, archive: string): Promise<void> {
  const folder = dirname(archive)
  try {
    // Relative names: some builds of tar take "C:" for a computer.
    await promisify(execFile)(systemPrograms.tar, ['-xzf', basename(archive)], { cwd: folder })
    const [top] = (await readdir(folder)).filter((name) => name !== basename(archive))
    const made = join(folder, top ?? '', 'versions', version)
    const target = join(versionsFolder(), version)
    // Another application that starts now removes what is neither named nor used.
    for (const version of [made, target]) markAsUsed(version)
    // Another running application, such as that of the other environment, may have installed it and use it.
    if (!existsSync(target)) await rename(made, target)
    await makeCurrent(version)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
