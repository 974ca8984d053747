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
  | ({ type: 'scrolled' } & ScrolledTo)
)

/** The element that was scrolled last, by its number among all. */
export interface ScrolledTo {
  element: number
  top: number
}
/** Where the user is, or the "#part" to which a link has sent them. */
export type ScrollPosition = ScrolledTo | { hash: string }

/** The answer to "read"; without an asset when the document has had enough. */
export interface AssetMessage {
  path: string
  asset?: WikiAssetResult
}

/** What the frame begins with. */
export interface FrameDocument {
  documentPath: string
  content: string
  /** Where to begin, if not at the top. */
  position?: ScrollPosition
}
export const SIGN_OF_LIFE_MS = 2000
export const frameDocumentId = 'document'
