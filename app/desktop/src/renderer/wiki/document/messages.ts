/** Messages between the frame of a document and the page. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'

export const frameMessageSource = 'quillmere-wiki-document'

export type FrameMessage = { source: typeof frameMessageSource } & (
  | { type: 'read'; path: string }
  /** The document is visible from now on, even if it is still loading. */
  | { type: 'shown' }
  | { type: 'failed'; error: string }
  /** Sent regularly, unless the document blocks its frame. */
  | { type: 'alive' }
  | { type: 'navigate'; href: string }
  | ({ type: 'scrolled' } & ScrolledTo)
)

/** The element that was scrolled last, as its index among all elements, and its scroll position. */
export interface ScrolledTo {
  element: number
  top: number
}
/** Last scroll position of the user, or the hash of a link that was followed. */
export type ScrollPosition = ScrolledTo | { hash: string }

/** Response to a `read` message. Has no asset if the document has reached its limits. */
export interface AssetMessage {
  path: string
  asset?: WikiAssetResult
}

/** Input of the frame. */
export interface FrameDocument {
  documentPath: string
  content: string
  /** Initial scroll position, if not the top. */
  position?: ScrollPosition
}
export const SIGN_OF_LIFE_MS = 2000
export const frameDocumentId = 'document'
