/** Writes the resources of one document into it, since it can load none. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { decodeBase64Text, encodeBase64Text } from './base64.ts'
import { isInlineUrl, resolveWikiReference } from './reference.ts'

const WIKI_HTML_RESOURCE_BYTES_LIMIT = 16 * 1024 * 1024
/** By how much Base64 is longer than what it stands for. */
const BASE64_GROWTH = 4 / 3

interface Resource extends Pick<WikiAssetResult, 'contentBase64' | 'mimeType' | 'sizeBytes'> {
  /** Of a stylesheet. */
  css?: string
}

/** Reads all resources first and then writes them, so that none ever waits for itself. */
export class WikiHtmlAssetBundler {
  readonly #readAsset: (path: string) => Promise<WikiAssetResult | undefined>
  readonly #resources = new Map<string, Resource | undefined>()
  readonly #urls = new Map<string, string>()
  #room = WIKI_HTML_RESOURCE_BYTES_LIMIT

  constructor(readAsset: (path: string) => Promise<WikiAssetResult | undefined>) {
    this.#readAsset = readAsset
  }

  /** Reads the resources, and those that stylesheets among them refer to. */
  async load(paths: Iterable<string>): Promise<void> {
    await Promise.all([...new Set(paths)].map((path) => this.#resources.has(path) || this.#read(path)))
  }

  async #read(path: string): Promise<void> {
    this.#resources.set(path, undefined)
    const asset = await this.#readAsset(path)
    if (!asset?.ok || !asset.contentBase64) return
    const { contentBase64, mimeType, sizeBytes } = asset
    const css = mimeType === 'text/css' ? decodeBase64Text(contentBase64) : undefined
    this.#resources.set(path, { contentBase64, mimeType, sizeBytes, css })
    if (css !== undefined) await this.load(pathsIn(css, path))
  }

  /** The `data:` URL of a resource, for one place. Every place gets the whole content, so every one counts; for what
   * finds no room any more there is no URL. Within a stylesheet, contents grow with its own encoding. */
  write(path: string, growth = 1): string | undefined {
    const written = this.#urls.get(path)
    if (written !== undefined)
      return written && this.#take((written.length / BASE64_GROWTH) * growth) ? written : undefined
    // A stylesheet that leads back to itself finds nothing there.
    this.#urls.set(path, '')
    const resource = this.#resources.get(path)
    if (!resource || !this.#take(resource.sizeBytes * growth)) return undefined
    const { css, mimeType } = resource
    const content =
      css === undefined
        ? resource.contentBase64
        : encodeBase64Text(this.writeCss(css, path, growth * BASE64_GROWTH))
    const url = `data:${mimeType};base64,${content}`
    this.#urls.set(path, url)
    return url
  }

  #take(bytes: number): boolean {
    if (bytes > this.#room) return false
    this.#room -= bytes
    return true
  }

  /** Styles of a file with what they refer to. References that lead nowhere stay as they are. */
  writeCss(css: string, path: string, growth = 1): string {
    return withUrls(css).replace(cssUrl, (...found) => {
      const target = referredPath(path, found)
      const url = target && this.write(target, growth)
      return url ? `url("${url}")` : found[0]
    })
  }
}

/** Also fits a "url(" without an end, up to where it breaks off: else each of many would be searched for an end
 * through the whole rest of the file. */
const cssUrl = /url\(\s*(['"]?)([^'")]*)(\1\s*\))?/gi

/** With `@import "a.css"` written as `@import url("a.css")`. */
const withUrls = (css: string): string =>
  css.replace(/@import\s*(["'])([^"']*)\1/gi, (_, quote, path) => `@import url(${quote}${path}${quote})`)

/** What styles in a file refer to. */
export const pathsIn = (css: string, file: string): string[] =>
  [...withUrls(css).matchAll(cssUrl)]
    .map((found) => referredPath(file, found))
    .filter((path) => path !== undefined)

function referredPath(stylesheet: string, [, , reference = '', end]: readonly string[]): string | undefined {
  if (!end || reference.trim().startsWith('#') || isInlineUrl(reference)) return undefined
  return resolveWikiReference(stylesheet, reference) || undefined
}
