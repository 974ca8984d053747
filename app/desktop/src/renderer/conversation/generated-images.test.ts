import { expect, test } from 'vitest'
import { generatedImageAttachmentsFromBody } from './generated-images.ts'

test('the generated images that a text names', () => {
  const home = '/home/ada/.quillmere/generated-images'
  const found = generatedImageAttachmentsFromBody(
    `See \`${home}/a.png\`, (${home}/b.JPG) and [c](${home}/x/c.webp); again ${home}/a.png.
     Not /tmp/d.png, C:\\generated-images\\e.png or ${home}/f.txt.`,
  )
  expect(found.map(({ name, mimeType }) => `${name} ${mimeType}`)).toEqual([
    'a.png image/png',
    'b.JPG image/jpeg',
    'c.webp image/webp',
  ])
  expect(found[0]!.localPath).toBe(`${home}/a.png`)
})
