import { expect, test } from 'vitest'
import { documentBlocks, markdownBlocks } from './markdown.ts'

const html = (text: string) => documentBlocks(text).join('').replaceAll('>\n', '>').replaceAll('\n', ' ')

test('wrapped lines flow, and what is meant for other tools is no text', () => {
  expect(html('---\ntitle: A\n---\none\ntwo\\\nthree')).toBe('<p>one two<br>three</p>')
  expect(html('---\nNo settings\n\n---\n')).toContain('No settings')
  expect(html('<!-- one\n\ntwo -->\na <!-- b\n--> c\n<!-- d -->\n- e')).toBe('<p>a  c</p><ul><li>e</li></ul>')
  expect(html('- <!-- a\n\nb -->\n\n<!-- open')).toContain('&lt;!-- open')
})

test('folded parts hold Markdown, line breaks and images, and nothing else of HTML', () => {
  const folded = '<details open onclick="x()">\n<summary><b>More</b> *of* it</summary>\n\n'
  expect(html(`a\n${folded}- b\n\n\`\`\`\n</details>\n\`\`\`\n</details>\nc`)).toBe(
    '<p>a</p><details><summary>More <em>of</em> it</summary><ul><li>b</li></ul>' +
      '<pre><code>&lt;/details&gt; </code></pre></details><p>c</p>',
  )
  expect(html('> <details>\n> <summary>A</summary>\n> b\n> </details>')).toContain('<summary>A</summary><p>b')
  expect(html('<details><summary>A</summary>b</details> c')).toBe(
    '<details><summary>A</summary><p>b</p></details><p>c</p>',
  )
  expect(html('- <details>\n\n  a\n\n  <details>\n  b\n\nc')).toBe(
    '<ul><li><details><p>a</p><details><p>b</p></details></details></li></ul><p>c</p>',
  )
  expect(html('|a|\n|-|\n|b<br/>c|')).toContain('b<br>c')
  const image = '<img width=9 SRC="a b.png"\n alt=\'A &amp; B\' style="background: url(//example.com)" />'
  expect(html(image)).toBe(html('![A & B](<a b.png>)'))
  expect(html('<img src="https://example.com/a.png" alt=a>')).toBe(html('![a](https://example.com/a.png)'))
  for (const text of ['<img src="javascript:x()">', '<img alt=a>', '<b style="x">', '<details', '<script>'])
    expect(html(text)).toBe(
      `<p>${text.replaceAll('"', '&quot;').replace('<', '&lt;').replace('>', '&gt;')}</p>`,
    )
})

test('code keeps every line of it, and messages keep all tags as text', () => {
  const code = '<!-- a -->\n<br>\n<details>\n---\n</details>\n<img src="a.png">\n'
  expect(documentBlocks(`\`\`\`\n${code}\`\`\``)[0]).toContain(
    '&lt;!-- a --&gt;\n&lt;br&gt;\n&lt;details&gt;\n---\n',
  )
  expect(html('`<br>` `<!-- a -->`')).toContain('<code>&lt;br&gt;</code> <code>&lt;!-- a --&gt;</code>')
  expect(markdownBlocks('<!-- a --><br>').join('')).toContain('&lt;!-- a --&gt;&lt;br&gt;')
})

test('documents that open thousands of tags hold up nobody', () => {
  const start = performance.now()
  for (const tag of ['<!-- ', '<!--\n', '<details>\n', '<details ', '<img "', '<img a="<img \'', '<br '])
    documentBlocks(tag.repeat(1_000_000 / tag.length))
  expect(performance.now() - start).toBeLessThan(10_000)
})
