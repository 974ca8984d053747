/** MIME types by file extension, for the files that wiki documents can use, such as images and style sheets. */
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

/** Returns the MIME type for a path's extension, in any letter case. */
export const wikiAssetMimeType = (path: string): string | undefined =>
  WIKI_ASSET_MIME_TYPES.get(path.slice(path.lastIndexOf('.')).toLowerCase())
