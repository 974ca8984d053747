import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import type { ScrollPosition } from './messages.ts'
import { resolveWikiReference } from './reference.ts'

export interface WikiDocumentSource {
  filePath: string
  content: string
  projectId?: string
  /** Reads a file that the document uses, such as an image. Missing for the built-in rules. */
  readAsset?: (path: string) => Promise<WikiAssetResult>
}

export interface WikiDocumentProps {
  source: WikiDocumentSource
  title: string
  /** Called with the wiki path of a link that the user follows, or with the original link if it leads out of the
   * wiki. */
  onNavigate: (path: string) => void
  /** Called when the document can be read. */
  onShown: (page: HTMLElement) => void
  /** Called when the document cannot be shown or was stopped. */
  onFail: (error: string) => void
}

/** Scroll positions by document. All branches share them, so that users can compare a document between branches. */
const places = new Map<string, ScrollPosition>()

const locationOf = ({ projectId, filePath }: WikiDocumentSource) => `${projectId}:${filePath}`

export function rememberScrollPosition(source: WikiDocumentSource, position: ScrollPosition): void {
  places.set(locationOf(source), position)
}

export const scrollPositionOf = (source: WikiDocumentSource): ScrollPosition | undefined =>
  places.get(locationOf(source))

/** Returns the hash of a link, such as "#set-up". */
export const hashOf = (href: string): string | undefined => /#.+/s.exec(href)?.[0]

/** Follows a link to another document. */
export function followLink({ source, onNavigate }: WikiDocumentProps, href: string): void {
  // "/a.md" is relative to the wiki's folder, "/.quillmere/wiki/a.md" to the repository.
  const isFromRoot = /^\/(?!\/)/.test(href)
  const filePath = isFromRoot
    ? resolveWikiReference('', normalizeWikiPath(href))
    : resolveWikiReference(source.filePath, href)
  if (filePath === source.filePath) return
  const hash = hashOf(href)
  if (filePath && hash) rememberScrollPosition({ ...source, filePath }, { hash })
  onNavigate(filePath ?? href)
}
