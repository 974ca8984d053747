import { expect, test } from 'vitest'
import { resolveWikiReference } from './reference.ts'

test('a reference leads from its document to another path of the wiki, or nowhere', () => {
  for (const [reference, path] of [
    ['../assets/styles/wiki.css?v=2#top', 'assets/styles/wiki.css'],
    ['./a%20b/%E8%AE%BE.html', 'design/a b/设.html'],
    ['..\\notes.md', 'notes.md'],
    ['#intro', 'design/index.html'],
    ['?v=2', 'design/index.html'],
    ['..', ''],
    ['../../x.png', undefined],
    ['%2e%2e/%2e%2e/x.png', undefined],
    ['/x.png', undefined],
    ['//example.com/x.png', undefined],
    ['\\\\host\\x.png', undefined],
    ['HTTPS://example.com', undefined],
    ['mailto:a@b', undefined],
    ['100%', undefined],
    ['a%00b', undefined],
    [' ', undefined],
  ] as const)
    expect([reference, resolveWikiReference('.quillmere/wiki/design/index.html', reference)]).toEqual([
      reference,
      path,
    ])
})
