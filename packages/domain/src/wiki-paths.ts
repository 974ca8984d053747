import type { WikiEntry } from './wiki-records.ts'

/** Where a repository keeps its documents. */
export const wikiTreeRoot = '.quillmere/wiki'
/** Shared resources of the documents; never listed. */
const WIKI_ASSET_ROOT = 'assets'
/** Stands for the rules that the application itself carries. */
export const wikiRulesPath = 'rules.md'

export const isWikiHtmlPath = (filePath: string): boolean => /\.html?$/i.test(filePath.trim())

/** How large a document may be. An HTML page can hold its images. */
export const maxWikiFileBytes = (filePath: string): number =>
  (isWikiHtmlPath(filePath) ? 16 : 1) * 1024 * 1024

/** A path as somebody wrote it, without the root and without refusing anything. */
export const normalizeWikiPath = (filePath: string): string =>
  filePath
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+/, '')
    .replace(/^\.quillmere\/wiki\/?/, '')

/** A path below the root; refuses what could lead out of it. */
export function normalizeWikiRelativePath(filePath: string): string {
  const path = normalizeWikiPath(filePath)
  if (!path) throw new Error('Wiki file path is required.')
  const parts = path.split('/').filter(Boolean)
  if (parts.some((part) => part === '.' || part === '..' || part.includes('\0')))
    throw new Error('Invalid wiki file path.')
  return parts.join('/')
}

export function isWikiAssetPath(filePath: string): boolean {
  const path = normalizeWikiPath(filePath)
  return path === WIKI_ASSET_ROOT || path.startsWith(`${WIKI_ASSET_ROOT}/`)
}

export const isVisibleWikiEntry = ({ path }: Pick<WikiEntry, 'path'>): boolean =>
  path !== wikiRulesPath && !isWikiAssetPath(path)

/** Everything inside a folder follows it directly; at the top folders come before files. */
export function compareWikiEntries(
  left: Pick<WikiEntry, 'path' | 'type'>,
  right: Pick<WikiEntry, 'path' | 'type'>,
): number {
  const [a, b] = [left.path.split('/'), right.path.split('/')]
  const inFolder = (parts: string[], type: WikiEntry['type']) => parts.length > 1 || type === 'directory'
  if (inFolder(a, left.type) !== inFolder(b, right.type)) return inFolder(a, left.type) ? -1 : 1
  for (let level = 0; level < Math.min(a.length, b.length); level++) {
    const order = a[level]!.localeCompare(b[level]!)
    if (order) return order
  }
  return a.length - b.length
}

/** The size in "larger than" messages about documents. */
export function formatWikiByteCount(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 * 1024) return `${Math.ceil(bytes / 1024)} KB`
  return `${(bytes / 1024 / 1024).toFixed(1)} MB`
}

/** The requested branch, else the main one. Returns nothing if the requested branch does not exist: another one in its place
 * would show other documents. */
export function selectProjectWikiBranch(branches: string[], requestedBranch?: string): string | undefined {
  const wanted = requestedBranch?.trim()
    ? [normalizeProjectWikiBranch(requestedBranch)]
    : ['origin/main', 'origin/master']
  return wanted.find((branch) => branches.includes(branch))
}

/** "origin/main" for every way to write it; empty for what names no branch. */
export function normalizeProjectWikiBranch(branch = ''): string {
  const name = branch
    .trim()
    .replace(/^refs\/remotes\//, '')
    .replace(/^remotes\//, '')
  if (!name || name === 'origin/HEAD') return ''
  return name.startsWith('origin/') ? name : `origin/${name}`
}
