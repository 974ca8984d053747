import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { expect, test } from 'vitest'
import { decodeBase64Text } from './base64.ts'
import { WikiHtmlAssetBundler } from './bundler.ts'
import { limitedReads } from './limited-reads.ts'

const assetOf = (path: string, content = '', sizeBytes = content.length) =>
  ({
    ok: content !== '',
    contentBase64: btoa(content),
    sizeBytes,
    mimeType: path.endsWith('.css') ? 'text/css' : 'image/png',
  }) as WikiAssetResult

/** Creates a bundler for a wiki that consists of the given text files. `write` returns the text that a document gets
 * for each path. */
function makeBundler(files: Record<string, string>) {
  const reads: string[] = []
  const bundler = new WikiHtmlAssetBundler(async (path) => {
    reads.push(path)
    return assetOf(path, files[path])
  })
  const write = async (paths: string[]) => {
    await bundler.load(paths)
    return paths.map((path) => {
      const url = bundler.write(path)
      return url && decodeBase64Text(url.split(',')[1]!)
    })
  }
  return { write, reads }
}

test('a stylesheet carries what it refers to, found beside it, each read once', async () => {
  const { write, reads } = makeBundler({
    'assets/styles/a.css': `a { b: url(../x.png) url( '../x.png' ) URL("none.png") url(#svg) url(https://e.com/x) url(`,
    'assets/x.png': 'x$&',
  })
  const [css] = await write(['assets/styles/a.css', 'assets/x.png'])
  const x = `url("data:image/png;base64,${btoa('x$&')}")`
  expect(css).toBe(`a { b: ${x} ${x} URL("none.png") url(#svg) url(https://e.com/x) url(`)
  expect(reads.sort()).toEqual(['assets/styles/a.css', 'assets/styles/none.png', 'assets/x.png'])
})

test('stylesheets that refer to themselves and to each other still load', async () => {
  const { write } = makeBundler({
    'a.css': 'url(a.css) url(b.css)',
    'b.css': 'url(c.css)',
    'c.css': 'url(a.css) url(b.css)',
  })
  expect((await write(['a.css', 'b.css', 'c.css'])).map(Boolean)).toEqual([true, true, true])
})

test('each place that shows a picture counts, and what goes beyond 16 MiB is left out', async () => {
  const icon = 'x'.repeat(500_000)
  const { write } = makeBundler({ 'icons.css': 'url(icon.png) '.repeat(40), 'icon.png': icon, 'x.png': 'x' })
  const [css, small] = await write(['icons.css', 'x.png'])
  expect(css!.match(/url\("data:/g)!.length).toBe(25)
  expect(css!.match(/url\(icon.png\)/g)!.length).toBe(15)
  expect(small).toBe('x')
})

test('a document reads 64 resources and 16 MiB at most', async () => {
  const countOf = async (sizes: number[]) => {
    const read = limitedReads(async (path) => assetOf(path, 'x', sizes[Number(path)]))
    const found = await Promise.all(sizes.map((_, index) => read(`${index}`)))
    return found.flatMap((asset, index) => (asset ? [index] : []))
  }
  expect((await countOf(Array(70).fill(1))).length).toBe(64)
  expect(await countOf([16 * 1024 ** 2 - 1, 2, 1])).toEqual([0, 2])
})
