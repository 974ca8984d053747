/** The kinds of resources that documents may use. */
const WIKI_ASSET_MIME_TYPES = new Map([
  ['.avif', 'image/avif'],
  ['.css', 'text/css'],
  ['.gif', 'image/gif'],
  ['.ico', 'image/x-icon'],
  ['.jpeg', 'image/jpeg'],
  ['.jpg', 'image/jpeg'],
  ['.js', 'text/javascript'],
  ['.json', 'application/json'],
  ['.mjs', 'text/javascript'],
  ['.png', 'image/png'],
  ['.svg', 'image/svg+xml'],
  ['.ttf', 'font/ttf'],
  ['.webp', 'image/webp'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
])

/** By the path's ending, in any letter case. */
export const wikiAssetMimeType = (path: string): string | undefined =>
  WIKI_ASSET_MIME_TYPES.get(path.slice(path.lastIndexOf('.')).toLowerCase())
