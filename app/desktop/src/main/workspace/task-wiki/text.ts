import { formatWikiByteCount, maxWikiFileBytes } from '@quillmere/domain/wiki-paths'
import { clampInteger } from '../clamp-integer.ts'

/** Thrown if a wiki file is too large or binary. Contains the file's size, which the page shows. */
export class UnreadableWikiFileError extends Error {
  readonly sizeBytes: number
  readonly binary: boolean
  constructor(message: string, sizeBytes: number, binary = false) {
    super(message)
    this.sizeBytes = sizeBytes
    this.binary = binary
  }
}

/** Returns the maximum size of a wiki file in bytes. `maxBytes` can lower the limit, but not raise it. */
export function wikiFileCap(filePath: string, maxBytes: number | undefined): number {
  const limit = maxWikiFileBytes(filePath)
  return clampInteger(maxBytes, limit, 1, limit)
}

export function checkWikiFileSize(sizeBytes: number, cap: number): void {
  if (sizeBytes > cap)
    throw new UnreadableWikiFileError(`Wiki file is larger than ${formatWikiByteCount(cap)}.`, sizeBytes)
}

/** Checks the text of a wiki document, and returns its size in bytes. Fails if it is too large or contains binary
 * data. */
export function checkWikiText(content: string, cap: number): number {
  const sizeBytes = Buffer.byteLength(content)
  checkWikiFileSize(sizeBytes, cap)
  if (content.includes('\0'))
    throw new UnreadableWikiFileError('Binary files cannot be previewed as text.', sizeBytes, true)
  return sizeBytes
}
