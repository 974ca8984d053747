import { createPublicKey, verify } from 'node:crypto'
import type { ApiEnvironment } from '@quillmere/domain/shell-records'
import { API_BASE_URLS, joinApiUrl } from '../api-config.ts'

/** A release in the update feed, for one system and processor. */
export interface Release {
  version: string
  name?: string
  notes?: string | (string | null)[]
  system: string
  processor: string
  /** Name of the archive, which is in the same folder as the feed entry. */
  file: string
  size: number
  /** Checksum of the archive, hexadecimal. */
  sha512: string
}

/** Content of a feed file. The release is included as text, because the signature covers its exact bytes. */
export interface FeedEntry {
  release: string
  /** ed25519 signature of `release`, base64. */
  signature: string
}

/** Returns the URL of the update feed. The feed depends on the environment only: a cloud address in
 * `QUILLMERE_API_BASE_URL` does not change it. */
export function binaryReleaseBaseUrl(environment: ApiEnvironment, platform: 'windows' | 'macos'): string {
  return joinApiUrl(API_BASE_URLS[environment], `/binaries/desktop/${platform}`)
}

export function feedEntryName(system: string = process.platform, processor: string = process.arch): string {
  return `${system}-${processor}.json`
}

/** Returns the release of a feed entry. Throws unless it is signed with the given key and meant for this system. */
export function readFeedEntry(text: string, publicKey: string): Release {
  const entry = parseObject(text)
  if (typeof entry.release !== 'string' || typeof entry.signature !== 'string')
    throw new Error('The update feed cannot be read.')
  const signature = Buffer.from(entry.signature, 'base64')
  if (!verify(null, Buffer.from(entry.release), toKey(publicKey), signature))
    throw new Error('The update feed has no valid signature.')
  const release = parseObject(entry.release) as unknown as Release
  if (release.system !== process.platform || release.processor !== process.arch)
    throw new Error('The update feed offers a release for another system.')
  if (!versionPattern.test(release.version) || !/^[\w-][\w.-]*$/.test(release.file))
    throw new Error('The update feed cannot be read.')
  return release
}

function parseObject(text: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value === 'object' && value !== null) return value as Record<string, unknown>
  } catch {}
  throw new Error('The update feed cannot be read.')
}

const toKey = (publicKey: string) =>
  createPublicKey({
    key: { kty: 'OKP', crv: 'Ed25519', x: Buffer.from(publicKey, 'base64').toString('base64url') },
    format: 'jwk',
  })

const versionPattern = /^(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/

export function isPrerelease(version: string): boolean {
  return versionPattern.exec(version)?.[4] !== undefined
}

/** Returns true if `version` is newer than `than`. Follows semantic versioning: "1.0.0-beta.2" <
 * "1.0.0-beta.10" < "1.0.0". */
export function isNewer(version: string, than: string): boolean {
  const a = versionPattern.exec(version)
  const b = versionPattern.exec(than)
  if (!a || !b) return false
  for (const part of [1, 2, 3]) if (a[part] !== b[part]) return Number(a[part]) > Number(b[part])
  if (a[4] === undefined || b[4] === undefined) return a[4] === undefined && b[4] !== undefined
  return comparePrerelease(a[4].split('.'), b[4].split('.')) > 0
}

function comparePrerelease(a: string[], b: string[]): number {
  for (const [index, left] of a.entries()) {
    const right = b[index]
    if (right === undefined) return 1
    if (left === right) continue
    const numbers = [left, right].map((text) => (/^\d+$/.test(text) ? Number(text) : undefined))
    if (numbers[0] !== undefined && numbers[1] !== undefined) return numbers[0] - numbers[1]
    // Numeric parts of a prerelease sort before words.
    if (numbers[0] !== undefined || numbers[1] !== undefined) return numbers[0] === undefined ? 1 : -1
    return left > right ? 1 : -1
  }
  return a.length - b.length
}
