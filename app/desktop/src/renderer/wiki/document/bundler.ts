/** Loads the resources of one document, so that it can carry them inside itself. */
import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { decodeBase64Text, encodeBase64Text } from './base64.ts'
import { isInlineUrl, resolveWikiReference } from './reference.ts'

const WIKI_HTML_RESOURCE_LIMIT = 64
const WIKI_HTML_RESOURCE_BYTES_LIMIT = 16 * 1024 * 1024
const MOST_AT_ONCE = 6

export class WikiHtmlAssetBundler {
  readonly #readAsset: (path: string) => Promise<WikiAssetResult>
  readonly #loads = new Map<string, Promise<string | undefined>>()
  /** Which stylesheet waits for which resources. */
  readonly #waiting = new Map<string, Set<string>>()
  #loadedBytes = 0

  constructor(readAsset: (path: string) => Promise<WikiAssetResult>) {
    this.#readAsset = readAsset
  }

  /** The `data:` URLs of the paths that could be loaded. */
  async loadAll(paths: Iterable<string>, stylesheet?: string): Promise<Map<string, string>> {
    const urls = new Map<string, string>()
    const waiting = [...new Set(paths)]
    const work = async () => {
      for (let path = waiting.shift(); path !== undefined; path = waiting.shift()) {
        const url = await this.#load(path, stylesheet)
        if (url) urls.set(path, url)
      }
    }
    await Promise.all(Array.from({ length: MOST_AT_ONCE }, work))
    return urls
  }

  #load(path: string, stylesheet: string | undefined): Promise<string | undefined> | undefined {
    if (stylesheet) {
      // Stylesheets that refer to each other would wait for ever.
      if (path === stylesheet || this.#waitsFor(path, stylesheet)) return undefined
      this.#waiting.set(stylesheet, (this.#waiting.get(stylesheet) ?? new Set()).add(path))
    }
    const known = this.#loads.get(path)
    if (known || this.#loads.size >= WIKI_HTML_RESOURCE_LIMIT) return known
    const load = this.#read(path)
    this.#loads.set(path, load)
    return load
  }

  #waitsFor(path: string, other: string): boolean {
    return [...(this.#waiting.get(path) ?? [])].some((next) => next === other || this.#waitsFor(next, other))
  }

  async #read(path: string): Promise<string | undefined> {
    const { ok, contentBase64, sizeBytes, mimeType } = await this.#readAsset(path)
    if (!ok || !contentBase64 || this.#loadedBytes + sizeBytes > WIKI_HTML_RESOURCE_BYTES_LIMIT)
      return undefined
    this.#loadedBytes += sizeBytes
    const content =
      mimeType === 'text/css'
        ? encodeBase64Text(await this.#rewriteCssUrls(decodeBase64Text(contentBase64), path))
        : contentBase64
    return `data:${mimeType};base64,${content}`
  }

  /** What a stylesheet refers to goes into it; references that lead nowhere stay as they are. */
  async #rewriteCssUrls(css: string, path: string): Promise<string> {
    const pathOf = (reference: string) =>
      reference.trim().startsWith('#') || isInlineUrl(reference)
        ? undefined
        : resolveWikiReference(path, reference)
    const targets = [...css.matchAll(cssUrl)].map(([, , reference = '']) => pathOf(reference))
    const urls = await this.loadAll(
      targets.filter((target) => target !== undefined),
      path,
    )
    return css.replace(cssUrl, (written, _quote, reference: string) => {
      const url = urls.get(pathOf(reference) ?? '')
      return url ? `url("${url}")` : written
    })
  }
}

const cssUrl = /url\(\s*(['"]?)([^'")]+)\1\s*\)/gi
