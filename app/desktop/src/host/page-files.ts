import { readFileSync } from 'node:fs'
import { extname, join, relative, resolve } from 'node:path'

export interface PageFile {
  status: number
  headers: { name: string; value: string }[]
  body: Buffer
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}

export interface PageSource {
  folder: string
  /** File served as "/icon.png". Stage and production have different icons. */
  icon: string | undefined
  /** The only other origin that the page may call. */
  apiOrigin: string | undefined
}

/** Returns a file of the page. Reads it synchronously: at start-up, when the machine is busy, waiting for
 * a thread takes longer than reading the file. */
export function readPageFile(url: string, { folder, icon, apiOrigin }: PageSource): PageFile {
  let path: string
  try {
    path = decodeURIComponent(new URL(url).pathname)
  } catch {
    return missing
  }
  const file = path === '/icon.png' && icon ? icon : join(folder, path === '/' ? 'index.html' : path)
  const inside = file === icon || !relative(folder, resolve(file)).startsWith('..')
  if (!inside) return missing
  let body: Buffer
  try {
    body = readFileSync(file)
  } catch {
    return missing
  }
  const type = types[extname(file)] ?? 'application/octet-stream'
  const headers = [{ name: 'content-type', value: type }]
  if (type.startsWith('text/html'))
    headers.push({ name: 'content-security-policy', value: contentPolicy(apiOrigin) })
  return { status: 200, headers, body }
}

const missing: PageFile = { status: 404, headers: [], body: Buffer.from('Not found') }

/** Returns the content security policy. Wiki documents are shown in a sandboxed frame that inherits this
 * policy, and their own scripts must run: hence 'unsafe-inline' and data:. Frames may name any web, mail or
 * telephone address, since a forbidden address would blank the frame. The host blocks their navigations, and
 * the sandbox blocks their calls of other programs. */
function contentPolicy(apiOrigin = ''): string {
  return [
    "default-src 'none'",
    "script-src 'self' 'unsafe-inline' data:",
    "style-src 'self' 'unsafe-inline' data:",
    "img-src 'self' data: blob:",
    "font-src 'self' data:",
    'media-src data: blob:',
    `connect-src 'self' ${apiOrigin}`.trim(),
    'frame-src http: https: mailto: tel:',
    "base-uri 'none'",
    "form-action 'none'",
    "object-src 'none'",
    // Otherwise the browser itself would block a frame's navigation to an http address, and nothing would log it.
    'upgrade-insecure-requests',
  ].join('; ')
}
