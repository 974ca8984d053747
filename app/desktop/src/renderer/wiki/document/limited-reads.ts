import type { WikiAssetResult } from '@quillmere/domain/wiki-records'

const WIKI_HTML_RESOURCE_LIMIT = 64
const WIKI_HTML_RESOURCE_BYTES_LIMIT = 16 * 1024 * 1024
const MAX_CONCURRENT_READS = 6

/** Limits what one document can read, because its scripts could send requests without end. Each path is read once,
 * only a few are read at the same time, and there is a maximum number and a maximum total size. Beyond these limits,
 * the returned function resolves to `undefined`. */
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
