import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import type { ReadingPlace } from './messages.ts'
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
  /** Gets the wiki path of a link that the user follows. */
  onNavigate: (path: string) => void
  /** The document cannot be shown, or was ended. */
  onFail: (error: string) => void
}

/** Where the user is in the document on screen, or will be in the one that a link leads to. */
let reading: { at: string; place: ReadingPlace } | undefined

const locationOf = ({ projectId, filePath }: WikiDocumentSource) => `${projectId}:${filePath}`

export function rememberPlace(source: WikiDocumentSource, place: ReadingPlace): void {
  reading = { at: locationOf(source), place }
}

/** Every other document begins at its top. */
export function placeIn(source: WikiDocumentSource): ReadingPlace | undefined {
  if (reading?.at !== locationOf(source)) reading = undefined
  return reading?.place
}

/** The "#part" of a link. */
export const hashOf = (href: string): string | undefined => /#.+/s.exec(href)?.[0]

/** Follows a link to another document. */
export function followLink({ source, onNavigate }: WikiDocumentProps, href: string): void {
  const filePath = resolveWikiReference(source.filePath, href)
  if (!filePath || filePath === source.filePath) return
  const hash = hashOf(href)
  if (hash) rememberPlace({ ...source, filePath }, { hash })
  onNavigate(filePath)
}
