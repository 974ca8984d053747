/** A cache for images and other files that wiki documents use. It exists until the page is closed. */

import { wikiTreeRoot } from '@quillmere/domain/wiki-paths'
import type { ProjectWikiFileRequest, WikiAssetResult } from '@quillmere/domain/wiki-records'
import { getBridge } from '../../lib/bridge.ts'

const MAX_CACHE_ENTRIES = 96
const MAX_CACHE_BYTES = 16 * 1024 * 1024

type WikiAssetRequest = ProjectWikiFileRequest & { branch: string }

/** The files in the cache. The one that has not been used for the longest time comes first. */
const cache = new Map<string, WikiAssetResult>()
let cachedBytes = 0
const inFlight = new Map<string, Promise<WikiAssetResult>>()

const assetCacheKey = ({ projectId, revision, branch, filePath }: WikiAssetRequest) =>
  [projectId, revision || branch, filePath].join(':')

/** Returns a file from the cache, or reads it from the repository. Never rejects. */
export async function readCachedWikiDocumentAsset(request: WikiAssetRequest): Promise<WikiAssetResult> {
  const key = assetCacheKey(request)
  const cached = cache.get(key)
  if (cached) {
    cache.delete(key)
    cache.set(key, cached)
    return cached
  }
  const reading = inFlight.get(key) ?? readAsset(key, request)
  inFlight.set(key, reading)
  return reading
}

async function readAsset(key: string, request: WikiAssetRequest): Promise<WikiAssetResult> {
  try {
    const result = await getBridge()?.workspace.readProjectWikiAsset(request)
    if (result?.ok) rememberAsset(key, result)
    return result ?? wikiAssetUnavailable(request)
  } catch {
    return wikiAssetUnavailable(request)
  } finally {
    inFlight.delete(key)
  }
}

function rememberAsset(key: string, result: WikiAssetResult): void {
  cache.set(key, result)
  cachedBytes += result.sizeBytes
  for (const [oldest, { sizeBytes }] of cache) {
    if (cache.size <= MAX_CACHE_ENTRIES && cachedBytes <= MAX_CACHE_BYTES) return
    cache.delete(oldest)
    cachedBytes -= sizeBytes
  }
}

const wikiAssetUnavailable = ({ filePath, branch, revision }: WikiAssetRequest): WikiAssetResult => ({
  ok: false,
  filePath,
  absolutePath: `${wikiTreeRoot}/${filePath}`,
  branch,
  revision,
  contentBase64: '',
  mimeType: 'application/octet-stream',
  sizeBytes: 0,
  error: 'WIKI asset loading is unavailable.',
})
