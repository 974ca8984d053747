/** What a document's frame tells the page, and what the page answers. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'

export const frameMessageSource = 'quillmere-wiki-document'

export type FrameMessage = { source: typeof frameMessageSource } & (
  | { type: 'read'; path: string }
  /** From here on the document is there, as far as it has come. */
  | { type: 'shown' }
  | { type: 'failed'; error: string }
  /** Comes again and again while nothing holds up the document. */
  | { type: 'alive' }
  | { type: 'navigate'; href: string }
)

/** The answer to "read"; without an asset when the document has had enough. */
export interface AssetMessage {
  path: string
  asset?: WikiAssetResult
}

/** What the frame begins with. */
export interface FrameDocument {
  documentPath: string
  content: string
}
export const SIGN_OF_LIFE_MS = 2000
export const frameDocumentId = 'document'
