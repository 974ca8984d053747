// Makes a folder that runs on a machine without npm: npm run package [-- --feed KEY.pem]
// With the private key of the update feed (ed25519, PEM) it also writes an archive and its signed feed entry.
import { spawn } from 'node:child_process'
import { createHash, createPrivateKey, createPublicKey, type KeyObject, sign } from 'node:crypto'
import {
  cpSync,
  createWriteStream,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGzip } from 'node:zlib'
import { buildSettings } from '@quillmere/domain/build-settings'
import { build as esbuild } from 'esbuild'
import type { AppInfo } from '../app/desktop/src/main/shell/app-info.ts'
import { type FeedEntry, feedEntryName, type Release } from '../app/desktop/src/main/shell/updates/feed.ts'
import { appInfo, build, cloudScript, distFolder, firstScript } from './build.ts'
import { root } from './prepare.mjs'

interface PackageOptions {
  /** Takes the package's folder. */
  folder: string
  version?: string
  /** Lies in place of the Codex build, which takes most of the room. */
  codex?: string
  /** Signs the update feed. */
  feedKey?: KeyObject
}

const system = `${process.platform}-${process.arch}`

/** Answers the package's folder. The build must be up to date. */
export async function packageApplication(options: PackageOptions): Promise<string> {
  const info: AppInfo = { ...appInfo(), ...(options.version && { version: options.version }), packaged: true }
  if (options.feedKey) Object.assign(info, feedKeyFor(options.feedKey))

  const folder = join(options.folder, `quillmere-${info.version}-${system}`)
  rmSync(folder, { recursive: true, force: true })
  const application = join(folder, 'versions', info.version)
  mkdirSync(application, { recursive: true })

  const copy = (from: string, to: string) =>
    cpSync(from, join(application, to), { recursive: true, dereference: true })
  copy(join(distFolder, 'main'), 'main')
  copy(join(distFolder, 'page'), 'page')
  cpSync(join(distFolder, 'resources'), join(application, 'resources'), {
    recursive: true,
    dereference: true,
    filter: (path) => !options.codex || basename(path) !== 'codex',
  })
  if (options.codex) copy(options.codex, join('resources', 'codex', basename(options.codex)))
  copy(dirname(cloudScript), 'cloud')
  copy(process.execPath, basename(process.execPath))
  for (const name of nativePackages()) copy(join(root, 'node_modules', name), join('node_modules', name))
  await esbuild({
    ...firstScript,
    entryPoints: [join(root, 'tools', 'packaged.ts')],
    outfile: join(application, 'main', 'packaged.js'),
  })
  writeFileSync(join(application, 'package.json'), '{ "type": "module" }\n')
  writeFileSync(join(application, 'app.json'), `${JSON.stringify(info, null, 2)}\n`)
  writeFileSync(join(folder, 'current'), `${info.version}\n`)
  writeStartScript(folder)
  if (options.feedKey) await writeFeed(folder, info.version, options.feedKey)
  return folder
}

/** A build that names a key takes updates signed with that one only; any other trusts the key given here. */
function feedKeyFor(key: KeyObject): { feedPublicKey?: string } {
  const { x } = createPublicKey(key.export({ type: 'pkcs8', format: 'pem' })).export({ format: 'jwk' })
  const feedPublicKey = Buffer.from(x!, 'base64url').toString('base64')
  if (!buildSettings.feedPublicKey) return { feedPublicKey }
  if (buildSettings.feedPublicKey === feedPublicKey) return {}
  throw new Error(
    'The key is not the one that the build settings name: no application would take the update.',
  )
}

/** Packages with libraries for each operating system, which lie in packages of their own. */
function nativePackages(): string[] {
  const names = ['@napi-rs/keyring', ...(process.platform === 'win32' ? ['koffi'] : [])]
  return names.flatMap((name) => {
    const about = readFileSync(join(root, 'node_modules', name, 'package.json'), 'utf8')
    const libraries = Object.keys(JSON.parse(about).optionalDependencies)
    return [name, ...libraries.filter((library) => existsSync(join(root, 'node_modules', library)))]
  })
}

function writeStartScript(folder: string): void {
  if (process.platform === 'win32')
    writeFileSync(
      join(folder, 'quillmere.cmd'),
      [
        '@echo off',
        'setlocal',
        'set /p version=<"%~dp0current"',
        '"%~dp0versions\\%version%\\node.exe" "%~dp0versions\\%version%\\main\\packaged.js"',
        '',
      ].join('\r\n'),
    )
  else
    writeFileSync(
      join(folder, 'quillmere'),
      `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
version="$here/versions/$(cat "$here/current")"
exec "$version/node" "$version/main/packaged.js"
`,
      { mode: 0o755 },
    )
}

/** Writes the archive beside the folder, and the entry that offers it to running applications. */
async function writeFeed(folder: string, version: string, key: KeyObject): Promise<void> {
  const file = `${basename(folder)}.tar.gz`
  const archive = join(dirname(folder), file)
  const tar = spawn('tar', ['-cf', '-', basename(folder)], {
    cwd: dirname(folder),
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const exit = new Promise<number | null>((done, fail) => tar.once('error', fail).once('close', done))
  const hash = createHash('sha512')
  const counted = new PassThrough().on('data', (chunk) => hash.update(chunk))
  // Higher levels take much longer for a few percent.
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

export async function main(args: string[]): Promise<void> {
  const at = args.indexOf('--feed')
  if (at >= 0 && !args[at + 1])
    throw new Error('Name the private key of the feed: openssl genpkey -algorithm ed25519 -out KEY.pem')
  const feedKey =
    at >= 0 ? createPrivateKey(readFileSync(resolve(process.env.INIT_CWD ?? '', args[at + 1]!))) : undefined
  await build()
  const folder = await packageApplication({ folder: join(root, 'release'), feedKey })
  console.log(`The application lies in ${folder}`)
}
