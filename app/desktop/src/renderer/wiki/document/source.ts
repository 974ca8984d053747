import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import type { ScrollPosition } from './messages.ts'
import { resolveWikiReference } from './reference.ts'

export interface WikiDocumentSource {
  filePath: string
  content: string
  projectId?: string
  /** Reads a file that it shares with others; the built-in rules have none. */
  readAsset?: (path: string) => Promise<WikiAssetResult>
}

export interface WikiDocumentProps {
  source: WikiDocumentSource
  title: string
  /** Gets the wiki path of a link that the user follows, or the link as it is if it leads out of the wiki. */
  onNavigate: (path: string) => void
  /** Called when the document can be read. */
  onShown: (page: HTMLElement) => void
  /** The document cannot be shown, or was ended. */
  onFail: (error: string) => void
}

/** Where the user was in each document, or will be in the one that a link leads to. The same on all branches, which are
 * compared like this. */
const places = new Map<string, ScrollPosition>()

const locationOf = ({ projectId, filePath }: WikiDocumentSource) => `${projectId}:${filePath}`

export function rememberScrollPosition(source: WikiDocumentSource, position: ScrollPosition): void {
  places.set(locationOf(source), position)
}

export const scrollPositionOf = (source: WikiDocumentSource): ScrollPosition | undefined =>
  places.get(locationOf(source))

/** The "#part" of a link. */
export const hashOf = (href: string): string | undefined => /#.+/s.exec(href)?.[0]

/** Follows a link to another document. */
export function followLink({ source, onNavigate }: WikiDocumentProps, href: string): void {
  // "/a.md" counts from the wiki's folder, and "/.quillmere/wiki/a.md" from the repository's.
  const isFromRoot = /^\/(?!\/)/.test(href)
  const filePath = isFromRoot
    ? resolveWikiReference('', normalizeWikiPath(href))
    : resolveWikiReference(source.filePath, href)
  if (filePath === source.filePath) return
  const hash = hashOf(href)
  if (filePath && hash) rememberScrollPosition({ ...source, filePath }, { hash })
  onNavigate(filePath ?? href)
}
