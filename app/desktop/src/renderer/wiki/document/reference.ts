import { normalizeWikiPath } from '@quillmere/domain/wiki-paths'

const URI_SCHEME_PATTERN = /^[a-z][a-z0-9+.-]*:/i

/** Returns the path of the wiki file to which a link in a document leads. Returns an empty string for the wiki's top
 * folder. Returns `undefined` for absolute paths, other sites and everything outside the wiki. */
export function resolveWikiReference(documentPath: string, reference: string): string | undefined {
  const address = reference.trim().replaceAll('\\', '/')
  if (!address || address.startsWith('/') || URI_SCHEME_PATTERN.test(address)) return undefined
  const own = normalizeWikiPath(documentPath)
  const path = decoded(address.replace(/[?#].*$/s, ''))
  if (path === undefined) return undefined
  if (!path) return own
  const parts = own.split('/').slice(0, -1)
  for (const part of path.replaceAll('\\', '/').split('/')) {
    if (!part || part === '.') continue
    if (part.includes('\0')) return undefined
    if (part !== '..') parts.push(part)
    else if (parts.pop() === undefined) return undefined
  }
  return parts.join('/')
}

export function decoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

export const isWebAddress = (reference: string): boolean =>
  URI_SCHEME_PATTERN.test(reference.trim()) || /^\s*[\\/]{2}/.test(reference)

/** True for a URL that contains the data itself (`data:` or `blob:`). */
export const isInlineUrl = (reference: string): boolean => /^(data|blob):/i.test(reference.trim())
