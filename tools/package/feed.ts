// Creates the archive of a package and the signed feed entry that offers it to running applications.
import { spawn } from 'node:child_process'
import { createHash, createPublicKey, type KeyObject, sign } from 'node:crypto'
import { createWriteStream, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { buildSettings } from '@quillmere/domain/build-settings'
import { systemPrograms } from '../../app/desktop/src/host/system-programs.ts'
import { type FeedEntry, feedEntryName, type Release } from '../../app/desktop/src/main/shell/updates/feed.ts'

/** Returns the public key to store in the package. If the build settings already contain a key, applications accept
 * only updates that are signed with that one, so any other key is an error. */
export function feedKeyFor(key: KeyObject): { feedPublicKey?: string } {
  const { x } = createPublicKey(key.export({ type: 'pkcs8', format: 'pem' })).export({ format: 'jwk' })
  const feedPublicKey = Buffer.from(x!, 'base64url').toString('base64')
  if (!buildSettings.feedPublicKey) return { feedPublicKey }
  if (buildSettings.feedPublicKey === feedPublicKey) return {}
  throw new Error(
    'The key is not the one that the build settings name: no application would take the update.',
  )
}

/** Writes the archive and the feed entry next to the package's folder. */
export async function writeFeed(folder: string, version: string, key: KeyObject): Promise<void> {
  const file = `${basename(folder)}.tar.gz`
  const archive = join(dirname(folder), file)
  const tar = spawn(systemPrograms.tar, ['-cf', '-', basename(folder)], {
    cwd: dirname(folder),
    // Without this, macOS would add a file with attributes for each file in the archive.
    env: { ...process.env, COPYFILE_DISABLE: '1' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const exit = new Promise<number | null>((done, fail) => tar.once('error', fail).once('close', done))
  const hash = createHash('sha512')
  const counted = new PassThrough().on('data', (chunk) => hash.update(chunk))
  // Higher compression levels take much longer and save only a few percent.
  await pipeline(tar.stdout, createGzip({ level: 4 }), counted, createWriteStream(archive))
  if ((await exit) !== 0) throw new Error('tar could not write the archive (see above).')
  const release = JSON.stringify({
    version,
    system: process.platform,
    processor: process.arch,
    file,
    size: statSync(archive).size,
    sha512: hash.digest('hex'),
  } satisfies Release)
  const signature = sign(null, Buffer.from(release), key).toString('base64')
  const entry: FeedEntry = { release, signature }
  writeFileSync(join(dirname(folder), feedEntryName()), `${JSON.stringify(entry)}\n`)
}
