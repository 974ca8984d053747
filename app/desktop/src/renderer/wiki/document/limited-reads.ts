import type { WikiAssetResult } from '@quillmere/domain/wiki-records'

const WIKI_HTML_RESOURCE_LIMIT = 64
const WIKI_HTML_RESOURCE_BYTES_LIMIT = 16 * 1024 * 1024
const MAX_CONCURRENT_READS = 6

/** Limits how much one document can read: each path once, a few at a time, up to a maximum number and size. Returns
 * `undefined` beyond that, as the document's own scripts may keep sending requests. */
export function limitedReads(read: (path: string) => Promise<WikiAssetResult>) {
  const paths = new Set<string>()
  let bytes = 0
  let running = 0
  const waiting: (() => void)[] = []
  return async (path: string): Promise<WikiAssetResult | undefined> => {
    if (paths.has(path) || paths.size >= WIKI_HTML_RESOURCE_LIMIT) return undefined
    paths.add(path)
    if (running < MAX_CONCURRENT_READS) running++
    else await new Promise<void>((go) => waiting.push(go))
    const result = await read(path)
    const next = waiting.shift()
    if (next) next()
    else running--
    if (bytes + result.sizeBytes > WIKI_HTML_RESOURCE_BYTES_LIMIT) return undefined
    bytes += result.sizeBytes
    return result
  }
}
