import { expect, test } from 'vitest'
import { queuedRequestPreview } from './queue-rules.ts'

test.each([
  ['one\n\ttwo  three ', 'one two three'],
  ['x'.repeat(120), 'x'.repeat(120)],
  [`${'x'.repeat(115)}  yyyyyy`, `${'x'.repeat(115)} y...`],
  [' ', 'Attached image(s).'],
])('the summary of %j is one short line', (visibleBody, summary) => {
  expect(queuedRequestPreview({ id: 'a', visibleBody, attachments: [] }).summary).toBe(summary)
})
