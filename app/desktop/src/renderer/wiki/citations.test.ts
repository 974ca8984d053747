import { expect, test } from 'vitest'
import { citedPath, linkCitations } from './citations.ts'

test('pages that an answer names become links, however they are named', () => {
  const link = (answer: string) =>
    linkCitations(answer, (path) => ['a.md', 'design/设 计.html', 'design/b.md'].includes(path))
  expect(link('See a.md, `.quillmere/wiki/design/b.md:12` and **design/b.md**.')).toBe(
    'See [a.md,](<a.md>) [`.quillmere/wiki/design/b.md:12`](<design/b.md>) and **[design/b.md](<design/b.md>)**.',
  )
  expect(link('见`origin/main:.quillmere/wiki/design/设 计.html`。')).toContain(
    '](<design/%E8%AE%BE%20%E8%AE%A1.html>)。',
  )
  for (const text of ['b.md design', '[a](a.md)', 'https://example.com/a.md', '```\na.md\n```', '```\na.md'])
    expect(link(text)).toBe(text)
  expect(citedPath('/cache/x.git/.quillmere/wiki/design/%E8%AE%BE%20%E8%AE%A1.html#part')).toBe(
    'design/设 计.html',
  )
})

test('an answer with a long line of dots holds up nobody', () => {
  const start = performance.now()
  linkCitations(`\`${'.'.repeat(100_000)}a\``, () => false)
  expect(performance.now() - start).toBeLessThan(1000)
})
