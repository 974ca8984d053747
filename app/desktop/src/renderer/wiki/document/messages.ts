/** The messages that are sent between the page and the frame in which it shows a document. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'

export const frameMessageSource = 'quillmere-wiki-document'

export type FrameMessage = { source: typeof frameMessageSource } & (
  | { type: 'read'; path: string }
  /** The document has become visible. It may still be loading. */
  | { type: 'shown' }
  | { type: 'failed'; error: string }
  /** Sent at regular intervals. If these messages stop, a script in the document is blocking the frame. */
  | { type: 'alive' }
  | { type: 'navigate'; href: string }
  | ({ type: 'scrolled' } & ScrolledTo)
)

/** The scroll position of one element. `element` is its index among all elements of the document. */
export interface ScrolledTo {
  element: number
  top: number
}
/** Where to scroll to when the document opens: the user's last position, or the "#..." part of the link that led
 * there. */
export type ScrollPosition = ScrolledTo | { hash: string }

/** The response to a `read` message. `asset` is missing if the document has reached its limit for reading files. */
export interface AssetMessage {
  path: string
  asset?: WikiAssetResult
}

/** The data that the frame gets at the start. */
export interface FrameDocument {
  documentPath: string
  content: string
  /** The initial scroll position. Without it, the document starts at the top. */
  position?: ScrollPosition
}
export const SIGN_OF_LIFE_MS = 2000
export const frameDocumentId = 'document'
