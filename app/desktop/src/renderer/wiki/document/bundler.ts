/** Embeds the resources of a document, because its frame cannot load any. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { decodeBase64Text, encodeBase64Text } from './base64.ts'
import { isInlineUrl, resolveWikiReference } from './reference.ts'

const WIKI_HTML_RESOURCE_BYTES_LIMIT = 16 * 1024 * 1024
/** Size of Base64 text relative to the encoded bytes. */
const BASE64_GROWTH = 4 / 3

interface Resource extends Pick<WikiAssetResult, 'contentBase64' | 'mimeType' | 'sizeBytes'> {
  /** Text of a stylesheet. */
  css?: string
}

/** Embeds resources. All are read before any is written, so circular references cannot wait for each other. */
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

  /** Returns a `data:` URL for one reference to a resource. Each reference contains the whole content and counts
   * towards the size limit. Returns `undefined` if the limit is reached. `growth` is the factor by which the
   * encoding of the surrounding stylesheets enlarges the content. */
  write(path: string, growth = 1): string | undefined {
    const written = this.#urls.get(path)
    if (written !== undefined)
      return written && this.#take((written.length / BASE64_GROWTH) * growth) ? written : undefined
    // Set an empty URL first, so that a stylesheet that imports itself does not recurse.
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

  /** Returns a stylesheet with its resources embedded. References that cannot be resolved are kept. */
  writeCss(css: string, path: string, growth = 1): string {
    return withUrls(css).replace(cssUrl, (...found) => {
      const target = referredPath(path, found)
      const url = target && this.write(target, growth)
      return url ? `url("${url}")` : found[0]
    })
  }
}

/** Matches `url(…)`, and also an incomplete `url(` up to where it breaks off. Otherwise the whole rest of the file
 * would be searched for the end of each incomplete one. */
const cssUrl = /url\(\s*(['"]?)([^'")]*)(\1\s*\))?/gi

/** Rewrites `@import "a.css"` as `@import url("a.css")`. */
const withUrls = (css: string): string =>
  css.replace(/@import\s*(["'])([^"']*)\1/gi, (_, quote, path) => `@import url(${quote}${path}${quote})`)

/** Returns the paths of all resources that a stylesheet refers to. */
export const pathsIn = (css: string, file: string): string[] =>
  [...withUrls(css).matchAll(cssUrl)]
    .map((found) => referredPath(file, found))
    .filter((path) => path !== undefined)

function referredPath(stylesheet: string, [, , reference = '', end]: readonly string[]): string | undefined {
  if (!end || reference.trim().startsWith('#') || isInlineUrl(reference)) return undefined
  return resolveWikiReference(stylesheet, reference) || undefined
}
