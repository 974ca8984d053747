import type { WikiDocumentSource } from './source.ts'

export const isImagePath = (filePath: string): boolean =>
  /\.(avif|gif|ico|jpe?g|png|svg|webp)$/i.test(filePath)

/** True for a plain text file. In such a file, a line can be as long as a paragraph and has to be wrapped. */
export const isPlainText = (filePath: string): boolean => /(\.(txt|text)|(^|\/)[^./]+)$/i.test(filePath)

/** Returns a document as Markdown. An image becomes an image tag, and a file that is not Markdown becomes a code
 * block. */
export function asMarkdown({ filePath, content }: WikiDocumentSource): string {
  if (/\.(md|markdown|mdx)$/i.test(filePath)) return content
  if (!isImagePath(filePath)) return `    ${content.replace(/\r\n?|\n/g, '\n    ')}`
  const name = filePath.split('/').at(-1)!
  return `<img src="${encodeURIComponent(name)}" alt="${name.replaceAll('"', '')}">`
}
