import { expect, test } from 'vitest'
import { documentBlocks } from '../../conversation/markdown.ts'
import { asMarkdown } from './as-markdown.ts'

test('a file of another format keeps its lines', () => {
  const shown = documentBlocks(
    asMarkdown({ filePath: 'prices.csv', content: 'name,price\r\n\r\nheron,"a\u2028b"' }),
  )
  expect(shown).toEqual(['<pre><code>name,price\n\nheron,&quot;a\u2028b&quot;\n</code></pre>\n'])
})
