import type { WikiAssetResult } from '@quillmere/domain/wiki-records'
import { expect, test } from 'vitest'
import { decodeBase64Text } from './base64.ts'
import { WikiHtmlAssetBundler } from './bundler.ts'

/** A wiki whose files are given as texts; `sizes` makes them as large as a test needs. */
function makeBundler(files: Record<string, string>, sizes: Record<string, number> = {}) {
  const reads: string[] = []
  const bundler = new WikiHtmlAssetBundler(async (path) => {
    reads.push(path)
    const content = files[path] ?? ''
    return {
      ok: path in files,
      contentBase64: btoa(content),
      sizeBytes: sizes[path] ?? content.length,
      mimeType: path.endsWith('.css') ? 'text/css' : 'image/png',
    } as WikiAssetResult
  })
  const load = async (paths: string[]) =>
    new Map(
      [...(await bundler.loadAll(paths))].map(([path, url]) => [path, decodeBase64Text(url.split(',')[1]!)]),
    )
  return { load, reads }
}

test('a stylesheet carries what it refers to, found beside it, each read once', async () => {
  const { load, reads } = makeBundler({
    'assets/styles/a.css': `a { b: url(../x.png) url( '../x.png' ) URL("none.png") url(#svg) url(https://e.com/x) }`,
    'assets/x.png': 'x$&',
  })
  const css = (await load(['assets/styles/a.css', 'assets/x.png'])).get('assets/styles/a.css')
  const x = `url("data:image/png;base64,${btoa('x$&')}")`
  expect(css).toBe(`a { b: ${x} ${x} URL("none.png") url(#svg) url(https://e.com/x) }`)
  expect(reads.sort()).toEqual(['assets/styles/a.css', 'assets/styles/none.png', 'assets/x.png'])
})

test('stylesheets that refer to themselves and to each other still load', async () => {
  const { load } = makeBundler({
    'a.css': 'url(a.css) url(b.css)',
    'b.css': 'url(c.css)',
    'c.css': 'url(a.css) url(b.css)',
  })
  expect([...(await load(['a.css', 'b.css', 'c.css'])).keys()].sort()).toEqual(['a.css', 'b.css', 'c.css'])
})

test('a document takes 64 resources and 16 MiB at most, and nothing that is empty', async () => {
  const names = Array.from({ length: 70 }, (_, index) => `${index}.png`)
  const many = makeBundler(Object.fromEntries(names.map((name) => [name, 'x'])))
  expect((await many.load(names)).size).toBe(64)
  const large = makeBundler({ a: 'x', b: 'x', c: 'x', empty: '' }, { a: 16 * 1024 ** 2 - 1, b: 2 })
  expect([...(await large.load(['a', 'b', 'c', 'empty'])).keys()]).toEqual(['a', 'c'])
})
